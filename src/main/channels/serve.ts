import { z } from "zod";
import type { PushMember, Refusal, RemovablePushMember } from "../../shared/channels/index.ts";
import { fieldsOf } from "../../shared/values/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import { errorCode, errorMessage, getLogger, storageFailureOf } from "../base/index.ts";

/** An entry of the channel table that expects an answer. One without `pack` sends nothing. */
type Served<Answer, Request> = {
  readonly channel: string;
  readonly answer?: Answer;
  readonly pack?: (...args: never[]) => Request;
};

/** The names of a record's fields; none for a list, a text, or a record of any fields. */
type Names<Value> = Value extends readonly unknown[]
  ? never
  : Value extends object
    ? string extends keyof Value
      ? never
      : keyof Value
    : never;

type Unchecked<Value> = Value extends object
  ? { [Name in keyof Value]-?: unknown extends Value[Name] ? Name : never }[keyof Value]
  : never;

/** The fields that only one of page and handler knows. One of any type may be missing in what is sent. */
type Unmatched<Sent, Read> = [Names<Sent>] extends [never]
  ? never
  : [Names<Read>] extends [never]
    ? never
    : Exclude<Names<Sent>, Names<Read>> | Exclude<Names<Read>, Names<Sent> | Unchecked<Read>>;

/** Zod takes any list, and declares that it takes only those that can be changed. */
type Changeable<Value> = Value extends ArrayBuffer | ArrayBufferView
  ? Value
  : Value extends object
    ? { -readonly [Name in keyof Value]: Changeable<Value[Name]> }
    : Value;

/** What keeps the schemas from taking what the entry sends; never when they fit. */
type Misfit<Schemas, Request extends readonly unknown[]> = {
  [Index in keyof Request]-?: Index extends keyof Schemas
    ? [Unmatched<Request[Index], z.input<Schemas[Index]>>] extends [never]
      ? [Changeable<Request[Index]>] extends [z.input<Schemas[Index]>]
        ? never
        : { mustTake: Request[Index] }
      : { unmatchedField: Unmatched<Request[Index], z.input<Schemas[Index]>> }
    : { mustTake: Request[Index] };
}[number];

type Checked<Schemas extends readonly z.ZodType[]> = {
  -readonly [Index in keyof Schemas]: z.output<Schemas[Index]>;
};

/**
 * Serves one entry of the channel table: `serve(channels, assistantMembers.setLocale, [text]).with(handler)`.
 * `request` has a schema for each argument that the entry packs, with the same fields. What does not fit is a fault of the page: it never
 * reaches the handler, and the connection answers that it failed. A failure of the storage is answered by its code.
 */
export function serve<
  Answer,
  const Schemas extends readonly z.ZodType[],
  Request extends readonly unknown[] = [],
>(
  channels: Pick<ShellChannels, "handle">,
  {
    channel,
  }: Served<Answer, Request> &
    NoInfer<[Misfit<Schemas, Request>] extends [never] ? unknown : Misfit<Schemas, Request>>,
  request: Schemas,
): { with(handler: (...args: Checked<Schemas>) => Answer | Promise<Answer>): void } {
  return {
    with(handler) {
      channels.handle(channel, async (...args) => {
        const checked = request.map((schema, index) => check(schema, args[index]));
        try {
          return await handler(...(checked as Checked<Schemas>));
        } catch (error) {
          const failure = storageFailureOf(error);
          if (!failure) throw error;
          getLogger("channels").warn("%s: %s", channel, errorMessage(error));
          return { ok: false, error: failure } satisfies Refusal;
        }
      });
    },
  };
}

/** Sends the page what an entry of the channel table says that it gets. */
export function publish<Payload>(
  channels: Pick<ShellChannels, "push">,
  { channel }: PushMember<Payload> | RemovablePushMember<Payload>,
  payload: NoInfer<Payload>,
): void {
  channels.push(channel, payload);
}

function check(schema: z.ZodType, argument: unknown): unknown {
  const { success, data, error } = schema.safeParse(argument);
  if (success) return data;
  // Names what is wrong and not what was sent: that may be a password.
  const faults = error.issues.map(({ path, message }) => `${path.join(".") || "argument"}: ${message}`);
  throw new Error(`Request refused: ${faults.join("; ")}`);
}

// What requests are made of. A field that is missing reads as empty, so that handlers refuse it in their own words.

export const text = z
  .string()
  .nullish()
  .transform((value) => value ?? "");
export const flag = z
  .boolean()
  .nullish()
  .transform((value) => value ?? false);
export const optionalText = z
  .string()
  .nullish()
  .transform((value) => value ?? undefined);
export const optionalInteger = z
  .int()
  .nullish()
  .transform((value) => value ?? undefined);
/** A field that the page sends and the handler does without. */
export const unread = z.unknown().optional();
/** Any record; its reader checks what it takes from it. */
export const record = z.record(z.string(), z.unknown());

/** A record with these fields. Anything else in its place reads as an empty one. */
export function fields<Shape extends z.ZodRawShape>(shape: Shape) {
  return z.preprocess(
    (value: z.input<z.ZodObject<Shape>> | null | undefined) => fieldsOf(value),
    z.object(shape),
  );
}

/** Answers a failure with the code that it carries, else with the channel's own. */
export async function refuseOnFailure<Answer>(
  fallback: string,
  work: () => Answer | Promise<Answer>,
): Promise<Answer | Refusal> {
  try {
    return await work();
  } catch (error) {
    return {
      ok: false,
      error: storageFailureOf(error) ?? (errorCode(error) || fallback),
      detail: errorMessage(error),
    };
  }
}
