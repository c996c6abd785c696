/*
 * Turns the text of a template expression into a function that evaluates it against a scope. A
 * reader walks over the tokens once, with one method for each kind of construct, and returns
 * nested closures; syntax errors therefore appear on reading, missing names and wrong calls on
 * evaluation. Member paths and calls are collected as links and followed in a loop at evaluation.
 * Results are cached by source text, so a repeated template is read once.
 */
import { isAbsent, isFunction } from '../kernel/checks';

/**
 * The small language of templates: values, member paths, calls, operators, lists and records, as scripts write
 * them. Names are looked up in the objects of the scope, in order. Nothing is assigned and no code is generated.
 */
export type Scope = readonly object[];
/**
 * Holds no scope of its own, so one result can serve many scopes and be evaluated repeatedly.
 */
export type Expression = (scope: Scope) => unknown;
export type ExpressionMember = readonly [key: string, value: Expression];

/** Reads "first.second || 'none'". */
export const parseExpression = cached((source) => {
  const reader = new Reader(source);
  const expression = reader.readExpression();
  // Without this, 'a b' would be read as 'a' and the remainder ignored.
  reader.expectEnd();
  return expression;
});

/** Reads the members of a record without its braces, as bindings are written: "text: name, click: open". */
export const parseMembers = cached((source) => {
  const reader = new Reader(source);
  const members = reader.readList(undefined, () => reader.readMember());
  reader.expectEnd();
  return members;
});

/**
 * Each wrapped parser has its own map, whose entries are never dropped. Callers with equal text
 * share one result and must not change it. A source that fails is not stored and throws again on
 * the next call.
 */
function cached<T>(parse: (source: string) => T): (source: string) => T {
  const known = new Map<string, T>();
  return (source) => {
    let parsed = known.get(source);
    if (parsed === undefined) {
      parsed = parse(source);
      known.set(source, parsed);
    }
    return parsed;
  };
}

/**
 * The right side comes as a function so that '&&', '||' and '??' evaluate it only when they need
 * it.
 */
type Operator = (left: unknown, right: () => unknown) => unknown;
// Operands may be of any type, with the conversions that scripts know.
type Operand = number;

/**
 * From the loosest binding to the tightest; the index is the level that readOperation works on. In
 * '1 + 2 * 3' the sum is on a lower level than the product, so the product is read as its right
 * operand.
 */
const levels: readonly Readonly<Record<string, Operator>>[] = [
  { '||': (left, right) => left || right(), '??': (left, right) => left ?? right() },
  { '&&': (left, right) => left && right() },
  {
    '===': (left, right) => left === right(),
    '!==': (left, right) => left !== right(),
    // biome-ignore lint/suspicious/noDoubleEquals: a template that writes this operator means it.
    '==': (left, right) => left == right(),
    // biome-ignore lint/suspicious/noDoubleEquals: as above.
    '!=': (left, right) => left != right(),
  },
  {
    '<': (left, right) => (left as Operand) < (right() as Operand),
    '>': (left, right) => (left as Operand) > (right() as Operand),
    '<=': (left, right) => (left as Operand) <= (right() as Operand),
    '>=': (left, right) => (left as Operand) >= (right() as Operand),
  },
  {
    '+': (left, right) => (left as Operand) + (right() as Operand),
    '-': (left, right) => (left as Operand) - (right() as Operand),
  },
  {
    '*': (left, right) => (left as Operand) * (right() as Operand),
    '/': (left, right) => (left as Operand) / (right() as Operand),
    '%': (left, right) => (left as Operand) % (right() as Operand),
  },
];

const prefixes: Readonly<Record<string, (value: unknown) => unknown>> = {
  '!': (value) => !value,
  '-': (value) => -(value as Operand),
  '+': (value) => +(value as Operand),
};

/**
 * Recognised before the scope is asked, so a scope member with such a name can't be reached by the
 * bare name. A map keeps undefined apart from "not a constant".
 */
const constants = new Map<string, unknown>([
  ['true', true],
  ['false', false],
  ['null', null],
  ['undefined', undefined],
]);

/**
 * Sticky, so a match must start exactly at the reader's position. Longer signs precede their
 * beginnings: '?.' and '??' come before '?'. A single '=' is no token, which is why assignments
 * are refused.
 */
const tokenPattern =
  /\s*(?:(?<number>\d+(?:\.\d+)?)|(?<name>[\p{L}_$][\p{L}\p{N}_$]*)|(?<text>'(?:[^'\\]|\\.)*'|"(?:[^"\\]|\\.)*")|(?<sign>\?\.(?!\d)|[=!]==?|[<>]=|&&|\|\||\?\?|[-+*/%<>!?:,.()[\]{}]))/suy;
const escapePattern = /\\(?:u([\da-f]{4})|(.))/gisu;
const escapes: Readonly<Record<string, string>> = { n: '\n', r: '\r', t: '\t' };

/**
 * The kind keeps a quoted '(' apart from the sign; a text token holds its content unescaped and
 * without quotes.
 */
interface Token {
  readonly kind: 'number' | 'name' | 'text' | 'sign' | 'end';
  readonly text: string;
}

/** One link of a chain such as `first.second[0](argument)`. */
interface Link {
  /**
   * A link has either a key, for a member, or callWith, for a call.
   */
  readonly isOptional: boolean;
  readonly key?: Expression;
  readonly callWith?: readonly Expression[];
}

/**
 * Looks one token ahead: `token` is the next one to be used, and `position` lies just behind it in
 * the source.
 */
class Reader {
  private position = 0;
  private token: Token;

  constructor(private readonly source: string) {
    this.token = this.nextToken();
  }

  readExpression(): Expression {
    const condition = this.readOperation(0);
    if (!this.skip('?')) return condition;
    // Both branches are full expressions, so conditions chain to the right: 'a ? 1 : b ? 2 : 3' is
    // 'a ? 1 : (b ? 2 : 3)'.
    const whenTrue = this.readExpression();
    this.expect(':');
    const whenFalse = this.readExpression();
    // Only the chosen branch is evaluated.
    return (scope) => (condition(scope) ? whenTrue(scope) : whenFalse(scope));
  }

  readMember(): ExpressionMember {
    if (this.token.kind === 'sign') this.fail();
    // Names, texts and numbers can be keys. 'webgis-sortable' arrives as three tokens and is
    // joined again below.
    let key = this.take().text;
    // Binding names may hold hyphens.
    while (this.skip('-')) key += `-${this.take().text}`;
    this.expect(':');
    return [key, this.readExpression()];
  }

  /** Reads items up to the closing sign, or to the end of the source. A last comma may stand alone. */
  readList<T>(close: string | undefined, readItem: () => T): T[] {
    const items: T[] = [];
    // Without a closing sign, only the end of the source stops the loop, since no token's text is
    // undefined.
    while (this.token.kind !== 'end' && !this.isAt(close)) {
      items.push(readItem());
      // Items without a comma between them end the list here; the check for the closing sign or
      // the end then refuses the rest.
      if (!this.skip(',')) break;
    }
    if (close !== undefined) this.expect(close);
    return items;
  }

  expectEnd(): void {
    if (this.token.kind !== 'end') this.fail();
  }

  private readOperation(level: number): Expression {
    const operators = levels[level];
    // Past the last level there are only prefixes and chains.
    if (operators === undefined) return this.readPrefixed();
    let left = this.readOperation(level + 1);
    // Folds from the left: '10 - 4 - 3' becomes (10 - 4) - 3, which is 3.
    while (this.token.kind === 'sign' && Object.hasOwn(operators, this.token.text)) {
      const operator = operators[this.take().text]!;
      // The current left side is kept in its own constant because `left` is reassigned; a closure
      // over `left` would call itself without end.
      const [first, second] = [left, this.readOperation(level + 1)];
      left = (scope) => operator(first(scope), () => second(scope));
    }
    return left;
  }

  private readPrefixed(): Expression {
    const prefix = this.token.kind === 'sign' ? prefixes[this.token.text] : undefined;
    if (prefix === undefined) return this.readChain();
    this.take();
    // Calls itself so that prefixes can be stacked, as in '!!a'. The chain is read first, so
    // '-a.b' negates the member, not 'a'.
    const operand = this.readPrefixed();
    return (scope) => prefix(operand(scope));
  }

  private readChain(): Expression {
    const links: Link[] = [];
    let head: Expression;
    if (this.token.kind === 'name' && !constants.has(this.token.text)) {
      // A name is a member of the scope's object that has it, so that a call gets this object as `this`.
      const name = this.take().text;
      head = (scope) => ownerOf(name, scope);
      // The name becomes the first link, so follow reads it from its owner like other members.
      links.push({ isOptional: false, key: () => name });
    } else {
      head = this.readValue();
    }
    for (let link = this.readLink(); link !== undefined; link = this.readLink()) links.push(link);
    // A value without links needs no walk at evaluation.
    return links.length === 0 ? head : (scope) => follow(head(scope), links, scope);
  }

  /**
   * Returns undefined when the chain ends. After '?.' may come a name, a bracket or a call, as in
   * 'a?.[0]'.
   */
  private readLink(): Link | undefined {
    const isOptional = this.skip('?.');
    if (this.skip('[')) {
      const key = this.readExpression();
      this.expect(']');
      return { isOptional, key };
    }
    if (this.skip('(')) return { isOptional, callWith: this.readList(')', () => this.readExpression()) };
    if (!isOptional && !this.skip('.')) return undefined;
    if (this.token.kind !== 'name') this.fail();
    const name = this.take().text;
    return { isOptional, key: () => name };
  }

  private readValue(): Expression {
    const { kind, text } = this.take();
    // Other names were handled by readChain, so only constants arrive here.
    if (kind === 'name') return constant(constants.get(text));
    if (kind === 'number') return constant(Number(text));
    if (kind === 'text') return constant(text);
    if (text === '(') {
      const inner = this.readExpression();
      this.expect(')');
      return inner;
    }
    if (text === '[') {
      const items = this.readList(']', () => this.readExpression());
      // Builds a new list on each evaluation, so callers don't share one.
      return (scope) => items.map((item) => item(scope));
    }
    if (text === '{') {
      const members = this.readList('}', () => this.readMember());
      return (scope) => Object.fromEntries(members.map(([key, value]) => [key, value(scope)]));
    }
    return this.fail();
  }

  private isAt(sign: string | undefined): boolean {
    // The kind is compared too, so a quoted text that looks like a sign doesn't count as one.
    return this.token.kind === 'sign' && this.token.text === sign;
  }

  private skip(sign: string): boolean {
    const isThere = this.isAt(sign);
    if (isThere) this.take();
    return isThere;
  }

  private expect(sign: string): void {
    if (!this.skip(sign)) this.fail();
  }

  private take(): Token {
    const token = this.token;
    this.token = this.nextToken();
    return token;
  }

  private nextToken(): Token {
    tokenPattern.lastIndex = this.position;
    const { number, name, text, sign } = tokenPattern.exec(this.source)?.groups ?? {};
    // A failed sticky match resets the index to 0, and a successful one consumes at least one
    // character, so 0 means that no token was found.
    if (tokenPattern.lastIndex === 0) {
      // Trailing white space is the end. The position stays, so further calls give the end again.
      if (this.source.slice(this.position).trim() !== '') this.fail();
      return { kind: 'end', text: '' };
    }
    this.position = tokenPattern.lastIndex;
    if (number !== undefined) return { kind: 'number', text: number };
    if (name !== undefined) return { kind: 'name', text: name };
    if (sign !== undefined) return { kind: 'sign', text: sign };
    return { kind: 'text', text: unescapeText(text!.slice(1, -1)) };
  }

  private fail(): never {
    throw new SyntaxError(
      `Cannot read the expression near "${this.source.slice(this.position)}": ${this.source}`,
    );
  }
}

const constant =
  (value: unknown): Expression =>
  () =>
    value;

const unescapeText = (text: string): string =>
  text.replace(escapePattern, (_, code: string | undefined, character: string) =>
    code === undefined ? (escapes[character] ?? character) : String.fromCharCode(Number.parseInt(code, 16)),
  );

function ownerOf(name: string, scope: Scope): object {
  // Inherited members count, as do those whose value is undefined; a name is reported as not
  // defined only when no object has it.
  const owner = scope.find((candidate) => name in candidate);
  if (owner === undefined) throw new ReferenceError(`${name} is not defined`);
  return owner;
}

/**
 * Tracks the value, the object it was read from, which a call gets as `this`, and the last name,
 * for the error message.
 */
function follow(head: unknown, links: readonly Link[], scope: Scope): unknown {
  let owner: unknown;
  let value = head;
  let name: PropertyKey = '';
  for (const { isOptional, key, callWith } of links) {
    // Leaves the whole chain: for a missing value, 'missing?.deep.deeper()' neither reads 'deeper'
    // nor calls it.
    if (isOptional && isAbsent(value)) return undefined;
    if (callWith !== undefined) {
      if (!isFunction(value)) throw new TypeError(`${String(name)} is not a function`);
      value = Reflect.apply(
        value,
        owner,
        callWith.map((argument) => argument(scope)),
      );
      // A call's result was not read from an object, so calling it directly, as in 'f()()', passes
      // no `this`.
      owner = undefined;
    } else {
      // Converted to text once, so that the check in member and the lookup see the same name.
      name = String(key?.(scope));
      owner = value;
      value = member(value, name);
    }
  }
  return value;
}

function member(owner: unknown, name: string): unknown {
  // The one way from data to generated code.
  if (name === 'constructor') return undefined;
  // Works for plain values too, such as the length of a text, and throws a TypeError for null or
  // undefined.
  return (owner as Record<string, unknown>)[name];
}
