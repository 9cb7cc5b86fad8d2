import { z } from "zod";
import { CodedError } from "./coded-error.ts";

/**
 * Parses, or throws the first complaint as a `CodedError`. A complaint reads "CODE detail", or "CODE" with `field`
 * for its detail.
 */
export function checked<Schema extends z.ZodType>(
  schema: Schema,
  value: unknown,
  field?: string,
): z.output<Schema> {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  const [code = "", ...detail] = result.error.issues[0]?.message.split(" ") ?? [];
  throw new CodedError(code, detail.join(" ") || field);
}

/** A trimmed text without control characters. A missing one reads as empty. */
export function textLine(complaint: string, { min = 1, max = 256 } = {}) {
  const line = z
    .string()
    .trim()
    .min(min, complaint)
    .max(max, complaint)
    // biome-ignore lint/suspicious/noControlCharactersInRegex: finding them is the point.
    .regex(/^[^\u0000-\u001f\u007f]*$/, complaint);
  return z.preprocess((value) => String(value ?? ""), line);
}

/** A number, rounded down. */
export function wholeNumber(complaint: string, min: number, max = Number.MAX_VALUE) {
  const number = z.number(complaint).min(min, complaint).max(max, complaint);
  return z.preprocess((value) => Math.floor(Number(value)), number);
}
