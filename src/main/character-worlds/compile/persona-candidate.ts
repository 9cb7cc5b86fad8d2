/*
 * Makes one packing candidate from the persona that the snapshot pins, or gives null. The cleaned
 * profile fields go into it twice: joined into one text, which packing may cut as it may the
 * description, and under their own labels, which it doesn't cut.
 */
import { listOf, textOf } from "../../../shared/values/index.ts";
import type { Compilation } from "./compilation.ts";
import type { CompilerInput, PackingCandidate, Part } from "./records.ts";

/** The field of the persona, and its name in the block. In the order of the profile's lines. */
const PROFILE_FIELDS = [
  ["identity", "personaIdentity", "text"],
  ["background", "personaBackground", "text"],
  ["expertise", "personaExpertise", "list"],
  ["communicationStyle", "personaCommunicationStyle", "text"],
  ["goals", "personaGoals", "list"],
  ["preferences", "personaPreferences", "list"],
  ["constraints", "personaConstraints", "list"],
] as const;

/** Only ever of the revision that the snapshot pins. A name alone makes no block. */
export function preparePersonaCandidate(
  { snapshot, persona }: CompilerInput,
  run: Compilation,
): PackingCandidate | null {
  const pinned = snapshot?.personaRevisionId;
  if (!pinned) return null;
  // A persona that wasn't given and one of another revision end alike: with a warning, and without
  // a candidate. A snapshot that pins none gives no warning.
  if (persona?.revision.id !== pinned) return missing(run, "missing_or_unusable");

  const { canonical } = persona.revision;
  const prepare = (label: string, value: unknown) => run.redact(label, run.boundFieldText(value)).trim();
  const personaName = run.redact("personaName", textOf(canonical.name).trim());
  const description = prepare("personaDescription", canonical.description);
  // Goals "travel" and "rest" give the value ["travel", "rest"] and the line "goals: travel;
  // rest". A field with nothing left gives an empty line, which the profile drops.
  const fields = PROFILE_FIELDS.map(([field, label, form]) => {
    const stored = form === "list" ? listOf(canonical[field]) : [canonical[field]];
    const items = stored.map((item) => prepare(label, item)).filter(Boolean);
    const text = items.join("; ");
    return { label, value: form === "list" ? items : text, line: text && `${field}: ${text}` };
  });
  const profile = fields.flatMap(({ line }) => line || []).join("\n");
  if (!description && !profile) return missing(run, "empty_after_redaction");

  // In the order in which they get room. At least one has text here, so the candidate can't be
  // left without parts.
  const parts: Part[] = [
    ["personaDescription", description],
    ["personaProfile", profile],
  ];
  return {
    type: "persona",
    compatibility: "tovix_native",
    parts: parts.filter(([, text]) => text),
    extraFields: {
      authority: "lower_authority_narrative",
      personaName,
      ...Object.fromEntries(fields.map(({ label, value }) => [label, value])),
    },
    omittedSource: "persona_field",
    revisionId: pinned,
  };
}

function missing(run: Compilation, reason: string): null {
  run.warnings.push({ code: "PERSONA_REVISION_MISSING", reason });
  run.diagnose("persona_revision_missing");
  return null;
}
