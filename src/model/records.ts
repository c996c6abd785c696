import type { PlainObject } from '../kernel/checks';

/** The types of the records that models write, worked out from the rows of their kinds. */

/** Every model of the document can be written back as a record. */
export interface Serialisable<R = PlainObject> {
  toAsset(): Promise<R>;
}

export type RecordOf<Model> = Model extends Serialisable<infer R> ? R : never;

/** Models are written as their records, also in lists and under names. */
type Written<T> =
  T extends Serialisable<infer R>
    ? R
    : T extends readonly (infer Element)[]
      ? [RecordOf<Element>] extends [never]
        ? T
        : RecordOf<Element>[]
      : T extends Record<string, infer Element>
        ? [RecordOf<Element>] extends [never]
          ? T
          : Record<string, RecordOf<Element>>
        : T;

type Row = Readonly<Record<string, { readonly value: unknown; readonly isHidden: boolean }>>;

type WrittenKeys<M extends Row> = { [K in keyof M]: M[K]['isHidden'] extends true ? never : K }[keyof M];

type MayBeAbsent<M extends Row> = {
  [K in keyof M]: undefined extends M[K]['value'] ? K : null extends M[K]['value'] ? K : never;
}[keyof M];

type Value<M extends Row, K extends keyof M, TypeText> = K extends 'type'
  ? TypeText
  : Written<Exclude<M[K]['value'], null | undefined>>;

/** Shared forms leave members without a value out; fixed forms hold null for them. */
export type WrittenRecord<M extends Row, TypeText, Form> = {
  readonly [K in Exclude<WrittenKeys<M>, MayBeAbsent<M>>]: Value<M, K, TypeText>;
} & (Form extends 'fixed'
  ? { readonly [K in Extract<WrittenKeys<M>, MayBeAbsent<M>>]: Value<M, K, TypeText> | null }
  : { readonly [K in Extract<WrittenKeys<M>, MayBeAbsent<M>>]?: Value<M, K, TypeText> });

type KeysOfAny<R> = R extends unknown ? keyof R : never;
type ValueInAny<R, K> = R extends unknown ? (K extends keyof R ? R[K] : never) : never;

/**
 * The record of one of many kinds, for readers that don't ask which: whatever member any of them has, it may have.
 * Its type may be any, since editions add kinds.
 */
export type AnyOf<R> = { readonly type: string } & {
  readonly [K in Exclude<KeysOfAny<R>, 'type'>]?: ValueInAny<R, K> | undefined;
};

/** A record as documents and code hand it in: whatever a model would complete may be missing, at any depth. */
export type Sketch<R> = R extends readonly (infer Element)[]
  ? readonly Sketch<Element>[]
  : R extends object
    ? { readonly [K in keyof R]?: Sketch<R[K]> | undefined }
    : R;
