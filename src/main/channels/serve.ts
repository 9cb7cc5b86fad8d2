import { z } from "zod";
import type { CallMember, Refusal, ValueMember } from "../../shared/channels/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import { errorCode, errorMessage, isPlainRecord } from "../base/index.ts";

/** An entry of the channel table that expects an answer. */
type Served<Answer> = Pick<CallMember<never[], Answer> | ValueMember<Answer>, "channel" | "answer">;

type Checked<Schemas extends readonly z.ZodType[]> = {
  -readonly [Index in keyof Schemas]: z.output<Schemas[Index]>;
};

/**
 * Serves one entry of the channel table: `serve(channels, assistantMembers.setLocale, [text]).with(handler)`.
 * `request` has a schema for each argument that the entry packs. What does not fit is a fault of the page: it never
 * reaches the handler, and the connection answers that it failed.
 */
export function serve<Answer, const Schemas extends readonly z.ZodType[]>(
  channels: Pick<ShellChannels, "handle">,
  { channel }: Served<Answer>,
  request: Schemas,
): { with(handler: (...args: Checked<Schemas>) => Answer | Promise<Answer>): void } {
  return {
    with(handler) {
      channels.handle(channel, (...args) => {
        const checked = request.map((schema, index) => check(schema, args[index]));
        return handler(...(checked as Checked<Schemas>));
      });
    },
  };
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
/** Any record; its reader checks what it takes from it. */
export const record = z.record(z.string(), z.unknown());

/** A record with these fields. Anything else in its place reads as an empty one. */
export function fields<Shape extends z.ZodRawShape>(shape: Shape) {
  return z.preprocess((value) => (isPlainRecord(value) ? value : {}), z.object(shape));
}

/** Answers a failure with the code that it carries, else with the channel's own. */
export async function refuseOnFailure<Answer>(
  fallback: string,
  work: () => Answer | Promise<Answer>,
): Promise<Answer | Refusal> {
  try {
    return await work();
  } catch (error) {
    return { ok: false, error: errorCode(error) || fallback, detail: errorMessage(error) };
  }
}
