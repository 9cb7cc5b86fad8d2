import { firstText, listOf, recordOf } from "./values.ts";

/** The output of a tool call, from the `state` record of its part; a failed call's output is its error. */
export function stringifyToolOutput(state: unknown): string {
  const { output, metadata, error } = recordOf(state);
  const told = firstText(output, recordOf(metadata).output);
  if (told) return told;
  if (error) return firstText(error, recordOf(error).message);
  return jsonOf(metadata);
}

/** The output of a call that the engine reports by events of its own. */
export function contentText(properties: Readonly<Record<string, unknown>>): string {
  const { content, result, error } = properties;
  const text = listOf(content)
    .map((entry) => {
      const { text, content, value } = recordOf(entry);
      return firstText(text, content, value);
    })
    .join("\n")
    .trim();
  if (text) return text;
  if (typeof result === "string") return result;
  if (result && typeof result === "object") {
    const { output, content, text, summary, message } = recordOf(result);
    const told = firstText(output, content, text, summary, message) || jsonOf(result);
    if (told) return told;
  }
  return errorText(error);
}

export function errorText(error: unknown): string {
  if (typeof error === "string") return error;
  const { message, data, cause } = recordOf(error);
  return firstText(message, recordOf(data).message, recordOf(cause).message) || jsonOf(error);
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
