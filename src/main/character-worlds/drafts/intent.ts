import type { AuthoringKind } from "../../../shared/channels/index.ts";
import { CHARACTER_DRAFT_TOOL } from "../../../shared/turn/index.ts";

/** What a message asks the agent to write into the library. */
export interface AuthoringIntent {
  readonly kind: AuthoringKind;
  /** The draft to revise. Without one, a new entry is made. */
  readonly targetReceiptId?: string;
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
