import { fieldsOf, firstText, listOf } from "../../../shared/values/index.ts";

/** The output of a tool call, from the `state` record of its part; a failed call's output is its error. */
export function stringifyToolOutput(state: unknown): string {
  const { output, metadata, error } = fieldsOf(state);
  const told = firstText(output, fieldsOf(metadata).output);
  if (told) return told;
  if (error) return firstText(error, fieldsOf(error).message);
  return jsonOf(metadata);
}

/** The output of a call that the engine reports by events of its own. */
export function contentText(properties: Readonly<Record<string, unknown>>): string {
  const { content, result, error } = properties;
  const text = listOf(content)
    .map((entry) => {
      const { text, content, value } = fieldsOf(entry);
      return firstText(text, content, value);
    })
    .join("\n")
    .trim();
  if (text) return text;
  if (typeof result === "string") return result;
  if (result && typeof result === "object") {
    const { output, content, text, summary, message } = fieldsOf(result);
    const told = firstText(output, content, text, summary, message) || jsonOf(result);
    if (told) return told;
  }
  return errorText(error);
}

export function errorText(error: unknown): string {
  if (typeof error === "string") return error;
  const { message, data, cause } = fieldsOf(error);
  return firstText(message, fieldsOf(data).message, fieldsOf(cause).message) || jsonOf(error);
}

const PER_MINUTE_LIMIT = /rate.?limit|too many requests|per min|\b[TR]PM\b/i;

/** The engine keeps no status on this error, which it also makes of a rate limit that speaks of the prompt's length. */
export const isOverflowError = (error: unknown): boolean => fieldsOf(error).name === "ContextOverflowError";

/**
 * A failure of the engine's work. The status of the model service's answer stands in front, when there is one; a
 * question mark says that it is only what such an answer usually has.
 */
export function engineFailureText(error: unknown): string {
  const text = errorText(error);
  const { statusCode } = fieldsOf(fieldsOf(error).data);
  if (typeof statusCode === "number" && statusCode >= 400) return `HTTP ${statusCode}: ${text}`;
  if (!isOverflowError(error)) return text;
  return `HTTP ${PER_MINUTE_LIMIT.test(text) ? 429 : 413}?: ${text}`;
}

/** "" for what says nothing: no value, an empty record, or one that JSON cannot hold. */
function jsonOf(value: unknown): string {
  if (value === null || value === undefined) return "";
  if (typeof value === "object" && Object.keys(value).length === 0) return "";
  try {
    return JSON.stringify(value) ?? "";
  } catch {
    return "";
  }
}
