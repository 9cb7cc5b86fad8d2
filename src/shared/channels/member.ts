import type { Refusal } from "./result.ts";

/** Turns the arguments of a member into those of its channel. */
type Pack<Args extends unknown[], Request extends readonly unknown[] = readonly unknown[]> = (
  ...args: Args
) => Request;

/**
 * How one member of `assistantClient` travels. Bridge, registrar and tests are built from these entries, so a
 * channel is one entry in the table and one handler in the main process.
 */
export interface CallMember<
  Args extends unknown[] = never[],
  Answer = unknown,
  Request extends readonly unknown[] = readonly unknown[],
> {
  kind: "call";
  channel: string;
  pack: Pack<Args, Request>;
  /** Only for the type of the answer; never set. */
  answer?: Answer;
}

/** A call whose answer is no result record, so that only a rejection can tell of a failure. */
export interface ValueMember<Value = unknown> {
  kind: "value";
  channel: string;
  answer?: Value;
}

export interface SendMember<Args extends unknown[] = never[]> {
  kind: "send";
  channel: string;
  pack: Pack<Args>;
}

/** Each subscription adds one more listener for as long as the page lives. */
export interface PushMember<Payload = unknown> {
  kind: "push";
  channel: string;
  payload?: Payload;
}

/** A push whose subscription answers how to end it. */
export interface RemovablePushMember<Payload = unknown> {
  kind: "removable-push";
  channel: string;
  payload?: Payload;
}

export type Member = CallMember | ValueMember | SendMember | PushMember | RemovablePushMember;

/** Members, and groups of members, by their names on the client. */
export interface MemberTable {
  readonly [name: string]: Member | MemberTable;
}

export function isMember(entry: Member | MemberTable): entry is Member {
  return typeof entry.kind === "string";
}

/** The channels on which the page asks or tells, and which the main process must therefore serve. */
export function channelsToServe(table: MemberTable): string[] {
  return Object.values(table).flatMap((entry) => {
    if (!isMember(entry)) return channelsToServe(entry);
    return entry.kind === "push" || entry.kind === "removable-push" ? [] : [entry.channel];
  });
}

const nothing = (): unknown[] => [];

/** A call whose arguments travel as they are. */
export function call<Answer extends object>(channel: string): CallMember<[], Answer, []>;
export function call<Args extends unknown[], Answer extends object>(
  channel: string,
  pack: PlainPack,
): CallMember<Args, Answer, Args>;
export function call(channel: string, pack: Pack<never[]> = nothing): CallMember {
  return { kind: "call", channel, pack };
}

/** A call whose arguments travel in another form. The handler's schemas are checked against what `pack` makes. */
export function callPacked<Args extends unknown[], Answer extends object>(channel: string) {
  return {
    as: <Request extends readonly [] | readonly unknown[]>(
      pack: Pack<Args, Request>,
    ): CallMember<Args, Answer, Request> => ({
      kind: "call",
      channel,
      pack,
    }),
  };
}

export function value<Value>(channel: string): ValueMember<Value> {
  return { kind: "value", channel };
}

export function send<Args extends unknown[]>(channel: string, pack: Pack<Args>): SendMember<Args> {
  return { kind: "send", channel, pack };
}

export function push<Payload>(channel: string): PushMember<Payload> {
  return { kind: "push", channel };
}

export function removablePush<Payload>(channel: string): RemovablePushMember<Payload> {
  return { kind: "removable-push", channel };
}

// The common ways to pack. Each names its arguments, so that what a caller passes beyond them stays in the page.

type PlainPack = Pack<unknown[]> & { readonly keepsArguments: true };

const plainPack = (pack: Pack<unknown[]>): PlainPack =>
  Object.assign(pack, { keepsArguments: true as const });

export const plain = plainPack((argument) => [argument]);
export const plainOrEmpty = plainPack((record) => [record ?? {}]);
export const inOrder = plainPack((first, second) => [first, second]);

/** What the connection itself answers: it broke, or the main process has no handler, or its handler failed. */
export type ConnectionFailure = "CONNECTION_LOST" | "UNKNOWN_CHANNEL" | "INTERNAL_ERROR";

type ClientMember<Entry> =
  Entry extends CallMember<infer Args, infer Answer>
    ? (...args: Args) => Promise<Answer | Refusal<ConnectionFailure>>
    : Entry extends ValueMember<infer Value>
      ? () => Promise<Value>
      : Entry extends SendMember<infer Args>
        ? (...args: Args) => void
        : Entry extends PushMember<infer Payload>
          ? (callback: (payload: Payload) => void) => void
          : Entry extends RemovablePushMember<infer Payload>
            ? (callback: (payload: Payload) => void) => () => void
            : ClientOf<Entry>;

export type ClientOf<Table> = { readonly [Name in keyof Table]: ClientMember<Table[Name]> };
