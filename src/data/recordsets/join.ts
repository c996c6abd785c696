import { checkThat } from '../../kernel/checks';
import { findFsds, ownMember } from '../../kernel/objects';
import type { DescriptionAsset } from '../../services';

/** What the reading and the writing of a join agree on: its sides, the values that link them, and its ids. */

export interface JoinSide {
  readonly id?: string | undefined;
  readonly source: DescriptionAsset;
  readonly joinAttribute: string;
  /** From the name of an attribute in the source to its name in the joined feature. */
  readonly aliases?: Readonly<Record<string, string>> | undefined;
}

export interface JoinDescription {
  readonly join: DescriptionAsset;
  readonly left: JoinSide;
  readonly right: JoinSide;
}

export function findJoin(description: DescriptionAsset): JoinDescription {
  const [join] = findFsds(description, (level) => level.leftSource);
  checkThat(join !== undefined, 'the description must hold a join');
  const side = (name: 'leftSource' | 'rightSource'): JoinSide => {
    const { source, joinAttribute } = join[name] ?? {};
    checkThat(
      Boolean(source && joinAttribute),
      `the ${name} of a join must have a source and a joinAttribute`,
    );
    return join[name] as JoinSide;
  };
  return { join, left: side('leftSource'), right: side('rightSource') };
}

/** What the joined feature calls an attribute of that side. */
export const aliasOf = ({ aliases }: JoinSide, name: string): string =>
  (ownMember(aliases, name) as string | undefined) ?? name;

/** One key may come as a number in JSON and as a text in GML, which also writes a missing value as an empty text. */
export const asJoinValue = (value: unknown): string | undefined =>
  Number.isFinite(value) || (typeof value === 'string' && value !== '') ? String(value) : undefined;

/** The right id of a feature that has no partner. */
export const rightIdStub = '@rightIdStub';

const separator = '__';
const escapeId = (id: string): string => id.replaceAll('%', '%25').replaceAll('_', '%5F');
const unescapeId = (id: string): string => id.replaceAll('%5F', '_').replaceAll('%25', '%');

/** Ids that would be split in the wrong place are escaped. A separator in front tells so: no left id is empty. */
export const joinWfsIdParser = {
  create(leftId: string, rightId: string): string {
    const plain = leftId + separator + rightId;
    const [left, right] = plain.split(separator);
    return left === leftId && right === rightId
      ? plain
      : ['', escapeId(leftId), escapeId(rightId)].join(separator);
  },

  parse(id: string): { leftSourceId: string; rightSourceId: string | undefined } {
    const pieces = id.split(separator);
    const [leftSourceId = '', rightSourceId] = pieces[0] === '' ? pieces.slice(1).map(unescapeId) : pieces;
    return { leftSourceId, rightSourceId };
  },
};
