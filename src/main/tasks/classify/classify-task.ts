/*
 * Decides from keywords and file kinds what sort of task a request is. The content and program
 * readers and the registry each contribute categories; software categories are dropped again when
 * no sign of software stands beside them. The external-fact decision comes after that, because it
 * weighs the remaining categories, and the task type, the leading kind and the leading intent are
 * derived last from the result.
 */
import type {
  ContentTaskIntent,
  ExternalFactIntent,
  ProgramTaskIntent,
  SemanticIntent,
  TaskClass,
  TaskIntents,
} from "../../../shared/records/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import {
  classifyExternalFactIntent,
  inactiveExternalFactIntent,
  shouldActivateExternalFact,
} from "../../evidence/index.ts";
import { isLowInformationContinuation, matchedCategories } from "./categories.ts";
import { inferContentTaskIntent } from "./content-intent.ts";
import { inferProgramTaskIntent } from "./program-intent.ts";
import { SOFTWARE_CATEGORIES, type TaskIntelligenceRegistry } from "./registry.ts";
import { extensionOf, type TaskRequest, withoutPastedSource } from "./request.ts";
import { canonicalTaskTypeFromCategories, taskTypeDefinition } from "./task-types.ts";
import { extractExplicitUserTerms, isCodebaseTechnicalTerm } from "./user-terms.ts";
import { REQUEST_WORDS } from "./words/index.ts";

export type TaskClassification = TaskClass &
  TaskIntents & { readonly externalFactIntent: ExternalFactIntent };

/**
 * Signs of code within ordinary sentences: a span in backticks, a call such as "run()", or a file
 * name such as "app.tsx".
 */
const CODE_IN_PROSE =
  /`[^`]+`|\w\(\)|\w\.(?:[cm]?[jt]sx?|py|java|go|rs|rb|php|cs|cpp|kt|vue|css|sh|sql|ya?ml)\b/i;

export const PLAIN_TALK: TaskClass = { active: false, kind: "general", taskType: "general", categories: [] };

/** Reads a request by its keywords and the kinds of its files. No model is asked. */
export function classifyTask(message: TaskRequest, registry: TaskIntelligenceRegistry): TaskClassification {
  const request = withoutPastedSource(message);
  const { text, files } = request;
  // With a file attached even a bare "go on" is classified, since the file itself can tell the
  // kind of task.
  if (!files.length && isLowInformationContinuation(text, registry)) {
    const intents = { contentIntent: null, programIntent: null, semanticIntent: null };
    return { ...PLAIN_TALK, ...intents, externalFactIntent: inactiveExternalFactIntent() };
  }
  const contentIntent = inferContentTaskIntent(request);
  const programWords = inferProgramTaskIntent(request);
  const byWords = [
    ...matchedCategories(text, registry),
    ...(programWords.active || concernsCode(request, registry) ? ["code"] : []),
  ];
  // Needs a matched category, so a request without one is not marked. As speaksOfSoftware asks
  // concernsCode too, a "code" entry can be dropped here only if it came from the program words
  // alone. "Fix my sleep schedule" thus ends as general.
  const isEverydayTalk = byWords.length > 0 && !speaksOfSoftware(request, registry);
  const programIntent: ProgramTaskIntent = isEverydayTalk
    ? { ...programWords, active: false, confidence: "low", routeTaskType: "" }
    : programWords;
  // Only the word matches are filtered. Categories that follow from the content route are added
  // afterwards and stay, even in everyday talk.
  const local = [
    ...byWords.filter((id) => !(isEverydayTalk && SOFTWARE_CATEGORIES.includes(id))),
    ...taskTypeDefinition(contentIntent.routeTaskType).categories,
  ];
  // Gets the filtered list, so a software category that was just dropped has no say in whether the
  // fact lookup becomes active.
  const externalFactIntent = decideExternalFact(classifyExternalFactIntent(text), local);
  const categories = distinct(externalFactIntent.active ? [...local, "external_fact"] : local);
  const taskType = canonicalTaskTypeFromCategories(categories);
  // The registry's priority list decides, not the order of matching: with priority a, b and
  // categories b, a, the leading one is a.
  const leading = registry.priority.find((id) => categories.includes(id)) ?? "general";
  return {
    active:
      taskTypeDefinition(taskType).active ||
      categories.some((id) => registry.activatingCategories.includes(id)),
    kind: taskType === "content_extraction" ? taskType : leading,
    taskType,
    categories,
    contentIntent,
    programIntent,
    semanticIntent: leadingIntent(taskType, contentIntent, programIntent),
    externalFactIntent,
  };
}

/** A fault to fix, a client, a layout, a project: their words are those of everyday life too, and need a sign beside them. */
function speaksOfSoftware(request: TaskRequest, registry: TaskIntelligenceRegistry): boolean {
  const { text } = request;
  return (
    REQUEST_WORDS.software.occursIn(text) ||
    registry.softwareTerms.occursIn(text) ||
    CODE_IN_PROSE.test(text) ||
    concernsCode(request, registry) ||
    request.isAmidSoftware?.() === true
  );
}

/**
 * A file with a listed extension settles it without a look at the text. Otherwise two signs are
 * needed, a question about a codebase and a technical term, as in "How does PaymentService
 * behave?".
 */
function concernsCode({ text, files }: TaskRequest, { fileExtensions }: TaskIntelligenceRegistry): boolean {
  if (files.some((file) => fileExtensions.includes(extensionOf(file)))) return true;
  return (
    REQUEST_WORDS.codebaseInquiry.occursIn(text) &&
    extractExplicitUserTerms(text).some(isCodebaseTechnicalTerm)
  );
}

function decideExternalFact(found: ExternalFactIntent, categories: readonly string[]): ExternalFactIntent {
  // The built-in category has no terms, so only a remote block can flag a request.
  const isFlagged = categories.includes("external_fact");
  // A flag without a detection brings no reasons of its own, so the registry is named as the
  // reason, and fresh data and source links are both required. If the words were detected as well,
  // their own findings stand.
  const isOnlyFlagged = isFlagged && !found.detected;
  const active = isFlagged || shouldActivateExternalFact(found, categories);
  return {
    ...found,
    active,
    detected: found.detected || isFlagged,
    reasonCodes: isOnlyFlagged ? ["registry_external_fact"] : found.reasonCodes,
    requiresFreshness: active && (isOnlyFlagged || found.requiresFreshness),
    requiresSourceLinks: active && (isOnlyFlagged || found.requiresSourceLinks),
    suppressedByOperationalTask: found.detected && !active,
  };
}

function leadingIntent(
  taskType: string,
  content: ContentTaskIntent,
  program: ProgramTaskIntent,
): SemanticIntent | null {
  // An active program intent leads only for a code change. For other task types an active content
  // intent is taken, and null if there is none.
  if (taskType === "code_change" && program.active) return program;
  return content.active ? { domain: "content", ...content } : null;
}
