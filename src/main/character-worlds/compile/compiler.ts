/*
 * Turns the input of one turn into the text about its character, or into a code that says why
 * there is none. The inner function returns a result or a bare string, and the outer one tells the
 * two apart by their type. One Compilation object goes through the steps and collects omissions
 * and warnings; the name and the fields are prepared before the candidates are built from them.
 * Packing runs once or twice under the same ceiling, and the finished text is measured again
 * before its hash goes into the activation contract.
 */
import { compileRoleActivationContract } from "../../engine-text/index.ts";
import { hashOfJson, stableJson } from "../plain-data/index.ts";
import { deriveExpressionProfile, resolveBudget } from "./budget.ts";
import {
  changedCharacterFields,
  contextCandidates,
  lacksCardText,
  prepareCharacterFields,
} from "./candidates.ts";
import { Compilation, profileOf } from "./compilation.ts";
import {
  assembleInPositionalOrder,
  COMPILED_SCHEMA_VERSION,
  contextText,
  coreBlocks,
  tellUnread,
  tellWorldBook,
} from "./envelope.ts";
import { fitsCeiling, packCandidates, sizeOf } from "./packing.ts";
import type {
  ActivatedWorldEntry,
  CompiledCharacterContext,
  CompilerInput,
  FatalDiagnostic,
  NativeContext,
} from "./records.ts";
import { contractEntries, type PreparedWorld, prepareWorldUnits } from "./world-envelope.ts";

const NATIVE: NativeContext = { status: "native", text: "", fingerprint: null, warnings: [] };

/**
 * What the model is told about the turn's character, within the turn's budget. The same input gives the same text.
 * Never throws: what cannot be compiled gives the native result, and its reason goes to `onDiagnostic`.
 */
export function compileCharacterContext(input: CompilerInput): CompiledCharacterContext | NativeContext {
  const run = new Compilation(input);
  let outcome: CompiledCharacterContext | FatalDiagnostic;
  try {
    outcome = compile(input, run);
  } catch {
    // The error's message may quote the card.
    outcome = "compiler_exception";
  }
  if (typeof outcome !== "string") return outcome;
  run.diagnose(outcome);
  return NATIVE;
}

function compile(input: CompilerInput, run: Compilation): CompiledCharacterContext | FatalDiagnostic {
  const { snapshot } = input;
  if (snapshot?.snapshotStatus !== "ready") return "snapshot_not_ready";
  const { mode, bindingVersion, characterRevisionId, compatibilityProfile } = snapshot;
  // A revision that comes with native mode is ignored. A persona or a world book can still be told
  // then, but there is no identity block and no contract.
  const character = mode === "character" ? input.revision : null;
  if (mode === "character" && !character) return "revision_missing";
  const ceiling = resolveBudget(input);
  if (ceiling <= 0) return "budget_zero";

  const profile = character ? profileOf(character) : { name: "Tovix" };
  const name = run.prepareName(profile.name);
  if (!name) return "identity_missing";
  const fields = prepareCharacterFields(profile, run);
  // Both versions go through the same preparation, so the comparison is between prepared texts.
  const newer = character && input.newerRevision;
  const changed = newer ? changedCharacterFields(fields, prepareCharacterFields(profileOf(newer), run)) : [];
  const reader = { characterName: name, compatibilityProfile };
  const world = input.worldBook ? prepareWorldUnits(input.worldBook, reader, run) : null;

  const expressionProfile = deriveExpressionProfile(input.taskContract);
  const head = { mode, expressionProfile, bindingVersion, characterRevisionId };
  const sourceRevision = character?.id ?? "tovix-native";
  const core = coreBlocks(sourceRevision, character ? name : null);
  const hasNewerVersion = changed.length > 0;
  // The pinned persona counts here before it is known whether its block will ship. The final head
  // names it only if it did.
  const pinned = snapshot.personaRevisionId ? { personaRevisionId: snapshot.personaRevisionId } : {};
  const coreSizeWith = (lookUp: string) =>
    sizeOf(contextText({ ...head, ...pinned }, core, { hasNewerVersion, lookUp }));
  if (!fitsCeiling(coreSizeWith(""), ceiling)) return "identity_over_budget";

  const candidates = contextCandidates(input, { fields, changed, worldUnits: world?.units ?? [] }, run);
  run.summarizeMacroWarnings();
  // Each run gets its own list of omissions, so a result that is thrown away leaves no rows in
  // `run.omitted`.
  const pack = (lookUp: string) => {
    const room = { coreSize: coreSizeWith(lookUp), sourceRevision, ceiling, omitted: [] };
    return { ...packCandidates(candidates, room), omitted: room.omitted, lookUp };
  };
  // The first run has no note, since its omissions help to decide whether one is needed. The note
  // costs room itself, so a second run starts from a larger core.
  const first = pack("");
  // The note must give the id of the library's version, also when the conversation goes on with an
  // earlier one.
  const latest = newer ?? character;
  const hasUntoldBook = latest?.hasWorldBook && !world;
  const lookUp = latest && (lacksCardText(first.omitted) ? tellUnread : hasUntoldBook && tellWorldBook);
  const second = lookUp ? pack(lookUp(latest.id)) : first;
  // A budget that has no room beside the note is better spent on the card.
  const { packed, activatedFields, omitted, lookUp: noted } = second.packed.length > 0 ? second : first;
  run.omitted.push(...omitted);
  // A character with nothing but its name still makes a context. Without a character, the boundary
  // alone has nothing to tell.
  if (!character && packed.length === 0) return "all_facets_omitted";

  const shipped = assembleInPositionalOrder(packed);
  const blocks = [...core, ...shipped.map(({ block }) => block)];
  const persona = blocks.find(({ type }) => type === "persona");
  const text = contextText(
    { ...head, ...(persona && { personaRevisionId: persona.sourceRevision }) },
    blocks,
    { hasNewerVersion: blocks.some(({ type }) => type === "newer_version"), lookUp: noted },
  );
  // Packing added up the sizes block by block. This counts the whole text in its final order, and
  // the result reports these tokens.
  const size = sizeOf(text);
  if (!fitsCeiling(size, ceiling)) return "envelope_over_budget";

  const fingerprint = hashOfJson(text);
  const role = { revisionId: sourceRevision, name };
  const activationContract =
    character &&
    compileRoleActivationContract({ role, expressionProfile, narrativeFingerprint: fingerprint });
  if (character && !activationContract) return "activation_invalid";

  // Taken from what shipped, so an entry that found no room is not reported as activated.
  const activatedWorldEntries = contractEntries(shipped.flatMap(({ worldUnit }) => worldUnit ?? []));
  return {
    schemaVersion: COMPILED_SCHEMA_VERSION,
    status: "compiled",
    text,
    fingerprint,
    ...(activationContract && { activationContract }),
    tokenEstimate: size.tokens,
    omitted: run.omitted,
    warnings: run.warnings,
    activatedFields: character ? ["name", ...activatedFields] : activatedFields,
    activatedWorldEntries,
    safeBehaviors: world?.safeBehaviors ?? [],
    expressionProfile,
    persona: persona ? { revisionId: persona.sourceRevision, fingerprint: persona.contentHash } : null,
    worldBook: world && worldBookRecord(world, activatedWorldEntries),
  };
}

/**
 * The fingerprint covers the entries that shipped, so a smaller budget can change it though the
 * book and its checkpoint are the same.
 */
function worldBookRecord(
  { revisionId, resolution }: PreparedWorld,
  activated: readonly ActivatedWorldEntry[],
) {
  const { revisionHash } = resolution.trace;
  const { nextCheckpoint } = resolution;
  const activationFingerprint = hashOfJson(
    stableJson({ revisionHash, activated, checkpoint: nextCheckpoint }),
  );
  return { revisionId, revisionHash, nextCheckpoint, activationFingerprint };
}
