/*
 * Turns a scene's participants into at most one packing candidate, or none when no line results.
 * In join mode each card gives a tagged block; otherwise each participant but the active speaker
 * gives one summary line. Field text from the cards goes through `harmless` on its way into either
 * form.
 */
import { textOf } from "../../../shared/values/index.ts";
import { firstCodePoints } from "../plain-data/index.ts";
import type { Compilation } from "./compilation.ts";
import type { CardRevision, PackingCandidate, SceneInput } from "./records.ts";

const MAX_SUMMARY_CHARS = 240;
const MEMBER_FIELDS = ["name", "description", "personality"];
/**
 * The lookahead leaves only the `<` in the match, so `</character>` becomes `&lt;/character>`,
 * while `<characters>` stays as it is.
 */
const START_OF_MEMBER_TAG = /<(?=\s*(?:\/\s*)?character\b)/gi;

/** Joined, every participant's card; else a line for each of those who do not speak. Macros stay as written. */
export function sceneCompileCandidates(scene: SceneInput, run: Compilation): PackingCandidate[] {
  const compatibility = "imported_lower_authority";
  if (scene.promptMode === "join") {
    const members = scene.participants.flatMap((member) => memberLines(member, run)).join("\n");
    const extraFields = { risky: "behaviorally risky: models may merge identities" };
    return members ? [{ type: "scene_join", compatibility, parts: [["members", members]], extraFields }] : [];
  }
  const others = scene.participants.filter(({ id }) => id !== scene.activeSpeakerRevisionId);
  const lines = others.map((other) => summaryLine(other, run)).join("\n");
  return lines ? [{ type: "scene_participants", compatibility, parts: [["participants", lines]] }] : [];
}

function memberLines({ id, canonical }: CardRevision, run: Compilation): string[] {
  const lines = MEMBER_FIELDS.flatMap((field) => {
    const value = harmless(textOf(canonical[field]), run);
    return value ? [`- ${field}: ${value}`] : [];
  });
  // A card without usable fields gives no empty tag pair, so a scene of such cards yields no
  // candidate.
  return lines.length > 0 ? [`<character id="${id}">`, ...lines, "</character>"] : [];
}

function summaryLine({ id, canonical }: CardRevision, run: Compilation): string {
  const name = harmless(textOf(canonical.name), run) || id;
  const description = textOf(canonical.description).trim();
  const start = firstCodePoints(description, MAX_SUMMARY_CHARS);
  // The ellipsis marks a real cut only. The limit counts the text before escaping, which can
  // lengthen it.
  const summary = harmless(start === description ? start : `${start}…`, run);
  return summary ? `- ${name}: ${summary}` : `- ${name}`;
}

/** A value must not close its own participant's tag and speak as another. */
function harmless(text: string, run: Compilation): string {
  // Trimming after redaction lets callers treat a value of mere spaces as empty.
  return run.redact("scene", text).trim().replace(START_OF_MEMBER_TAG, "&lt;");
}
