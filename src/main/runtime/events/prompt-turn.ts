import { fieldsOf, firstText } from "../../../shared/values/index.ts";

/*
 * The engine knows no turns, so each prompt takes the id of its turn into the engine's history, as metadata that the
 * model doesn't see. It is stored together with the prompt: no crash comes between the two, and a fork, whose
 * messages get new ids, keeps it.
 */

const KEY = "tovixTurnId";
const ADDED_KEY = "tovixAddedMessage";

/** `addedId` names what the user has written into the running turn. */
export function markPromptParts<Part extends { readonly type: string }>(
  parts: readonly Part[],
  turnId: string | undefined,
  addedId?: string,
): Part[] {
  const metadata = { ...(turnId && { [KEY]: turnId }), ...(addedId && { [ADDED_KEY]: addedId }) };
  return parts.map((part) => ((turnId || addedId) && part.type === "text" ? { ...part, metadata } : part));
}

/** "" for a prompt that the engine wrote itself, or an earlier version. */
export function turnOfPrompt(parts: readonly Readonly<Record<string, unknown>>[]): string {
  return firstText(...parts.map(({ metadata }) => fieldsOf(metadata)[KEY]));
}

export const addedMessageOf = ({ metadata }: Readonly<Record<string, unknown>>): string =>
  firstText(fieldsOf(metadata)[ADDED_KEY]);
