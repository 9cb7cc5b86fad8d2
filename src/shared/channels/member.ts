/**
 * How one member of `assistantClient` travels. Bridge, registrar and tests are built from these entries, so a
 * channel is one entry in the table and one handler in the main process.
 */
export interface CallMember<Args extends unknown[] = never[], Answer = unknown> {
  kind: "call";
  channel: string;
  /** Turns the member's arguments into those of the channel. */
  pack: (...args: Args) => unknown[];
  /** Only for the type of the answer; never set. */
  answer?: Answer;
}

export interface SendMember<Args extends unknown[] = never[]> {
  kind: "send";
  channel: string;
  pack: (...args: Args) => unknown[];
}

export interface PushMember<Payload = unknown> {
  kind: "push";
  channel: string;
  payload?: Payload;
}

export type Member = CallMember | SendMember | PushMember;

/** The answer of nearly every channel: nothing ever throws across the connection. */
export type Refusal<Code extends string = string> = { ok: false; error: Code; detail?: string };
export type IpcResult<Fields extends object = object, Code extends string = string> =
  ({ ok: true } & Fields) | Refusal<Code>;

const unchanged = (...args: unknown[]): unknown[] => args;

export function call<Args extends unknown[], Answer>(
  channel: string,
  pack: (...args: Args) => unknown[] = unchanged,
): CallMember<Args, Answer> {
  return { kind: "call", channel, pack };
}

export function push<Payload>(channel: string): PushMember<Payload> {
  return { kind: "push", channel };
}

type ClientMember<M> =
  M extends CallMember<infer Args, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : M extends SendMember<infer Args>
      ? (...args: Args) => void
      : M extends PushMember<infer Payload>
        ? (callback: (payload: Payload) => void) => () => void
        : never;

export type ClientOf<Table> = { readonly [Name in keyof Table]: ClientMember<Table[Name]> };
