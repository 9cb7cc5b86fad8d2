import type { AuthoringKind } from "../../../shared/channels/index.ts";
import { CHARACTER_DRAFT_TOOL } from "../../../shared/turn/index.ts";
import { requestEdges, vocabulariesOf } from "../../words/index.ts";
import ar from "./words/ar.json" with { type: "json" };
import en from "./words/en.json" with { type: "json" };
import zh from "./words/zh.json" with { type: "json" };

/** What a message asks the agent to write into the library. */
export interface AuthoringIntent {
  readonly kind: AuthoringKind;
  /** The draft to revise. Without one, a new entry is made. */
  readonly targetReceiptId?: string;
}

/** How far after the verb the thing made may begin. */
const MAX_DESCRIPTION_LENGTH = 48;
const SENTENCE_END = /[\n.;!?。；！？؟؛]/;
/** In Arabic the description follows the noun, so any word may come next. */
const PHRASE_END = /^(?:$|[,:("“，：（「—،]|-\s|\p{Script=Arabic})/u;
const VOWEL_MARKS = /\p{Mn}/gu;
const LEADING_COMMAS = /^[\s,，،]+/;

const words = vocabulariesOf(en, zh, ar);

/**
 * By the words alone. A turn with this intent fails unless it saves a character, so a sentence must ask for just that,
 * and the message must name no other use for it. A wish that is missed here is an ordinary turn, in which the agent
 * has the tool all the same, and its draft gets a receipt.
 */
export function inferCharacterAuthoringIntent(message: string): AuthoringIntent | null {
  const text = requestEdges(message.trim()).replace(VOWEL_MARKS, "");
  if (!text.split(SENTENCE_END).some(asksForCharacter)) return null;
  return words.ofLibrary.occursIn(text) || !words.otherPurpose.occursIn(text) ? { kind: "character" } : null;
}

/** Only words of asking may stand before the verb: a question, a denial or a quotation orders nothing. */
function asksForCharacter(sentence: string): boolean {
  let rest = sentence.replace(LEADING_COMMAS, "");
  for (;;) {
    const verbLength = words.creation.lengthAtStartOf(rest);
    if (verbLength > 0 && isOneCharacter(rest.slice(verbLength).trimStart())) return true;
    const leadLength = words.lead.lengthAtStartOf(rest);
    if (leadLength === 0) return false;
    rest = rest.slice(leadLength).replace(LEADING_COMMAS, "");
  }
}

/** "a witty character who…", and not "a table of each character" or "a character sheet". */
function isOneCharacter(object: string): boolean {
  const noun = words.character.firstIn(object);
  if (!noun || noun.start > MAX_DESCRIPTION_LENGTH) return false;
  const articleLength = words.oneThing.lengthAtStartOf(object);
  if (noun.start > 0 && articleLength === 0) return false;
  if (words.otherObject.occursIn(object.slice(articleLength, noun.start))) return false;
  const after = object.slice(noun.end).trimStart();
  return PHRASE_END.test(after) || words.afterCharacter.lengthAtStartOf(after) > 0;
}

/** The user's words behind the steps that the agent must follow. */
export function buildCharacterAuthoringEngineText(
  text: string,
  { kind, targetReceiptId }: AuthoringIntent,
): string {
  const call = `You must call ${CHARACTER_DRAFT_TOOL} with`;
  return [
    "[TOVIX CHARACTER AUTHORING WORKFLOW]",
    `kind=${kind}`,
    `This is a persistent Character Worlds library ${targetReceiptId ? "refinement" : "creation"} request.`,
    targetReceiptId
      ? `${call} action=revise, kind=${kind}, and targetReceiptId=${targetReceiptId}.`
      : `${call} action=create and the exact kind above.`,
    "Design a complete, coherent canonical from the user's natural-language intent.",
    "Do not create a Markdown, text, JSON, or workspace file as a substitute for the library entity.",
    `Do not claim that creation or saving succeeded unless ${CHARACTER_DRAFT_TOOL} returns ok:true.`,
    "If validation fails, repair the canonical and retry. If one critical preference is truly missing, ask one focused question.",
    "After ok:true, explain the designed result naturally and tell the user it is available in the character library for review and selection.",
    "[/TOVIX CHARACTER AUTHORING WORKFLOW]",
    "",
    text,
  ].join("\n");
}
