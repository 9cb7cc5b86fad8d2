import type {
  ArchivedTaskContract,
  ConversationMessage,
  IntentContract,
  TaskClass,
  TaskContract,
} from "../../../shared/records/index.ts";
import { cleanText, fieldsOf } from "../../../shared/values/index.ts";
import { boundedLines } from "../bounded-text.ts";
import { taskTypeDefinition } from "../classify/index.ts";
import { normalizeIntentContract } from "./normalize.ts";

const NAME_CHARS = 80;
const MAX_CATEGORIES = 12;

/** The previous task as a new turn sees it. */
export type TaskContractSnapshot = TaskClass &
  Partial<
    Pick<ArchivedTaskContract, "contentIntent" | "programIntent" | "semanticIntent" | "externalFact">
  > & {
    readonly intentContract: IntentContract;
  };

/**
 * Only the newest answer counts, so plain talk ends a chain of continuations. The remembered contract, of the
 * summary or of a repeated turn's task core, serves a conversation that has no answer at all.
 */
export function findLatestTaskContractSnapshot(
  messages: readonly ConversationMessage[],
  remembered: unknown,
): TaskContractSnapshot | null {
  const answer = messages.findLast(({ role }) => role === "assistant");
  return answer ? snapshotFromAnswer(answer) : snapshotFromSummary(remembered);
}

/** What an earlier turn has read is still before the model, whatever was said in between. */
export function findEarlierSourceContent(
  messages: readonly ConversationMessage[],
): TaskContract["priorSourceContentEvidence"] {
  const read = messages
    .map(({ record }) => record?.meta?.evidenceSummary)
    .findLast((summary) => summary?.hasSourceContentEvidence || summary?.hasFileReadEvidence);
  return read?.sourceContentCoverage ?? null;
}

function snapshotFromSummary(remembered: unknown): TaskContractSnapshot | null {
  const intentContract = normalizeIntentContract(remembered);
  if (!intentContract) return null;
  const { taskType, categories } = intentContract;
  return { active: taskType !== "general", kind: "operational", taskType, categories, intentContract };
}

function snapshotFromAnswer(answer: ConversationMessage): TaskContractSnapshot | null {
  const archived = answer.record?.meta?.taskContract ?? answer.meta?.taskContract;
  if (!archived) return null;
  const intentContract =
    normalizeIntentContract(archived.intentContract) ?? legacyIntentContract(archived, answer);
  if (!intentContract) return null;
  const categories = boundedLines(archived.categories, MAX_CATEGORIES, NAME_CHARS);
  return {
    ...archived,
    active: archived.active !== false && intentContract.taskType !== "general",
    kind: cleanText(archived.kind, NAME_CHARS) || "operational",
    taskType: cleanText(archived.taskType, NAME_CHARS) || intentContract.taskType,
    categories: categories.length ? categories : intentContract.categories,
    intentContract,
  };
}

/** Earlier versions stored task contracts without an intent contract. */
function legacyIntentContract(
  { taskType, categories, verificationStrategy }: ArchivedTaskContract,
  { record, meta }: ConversationMessage,
): IntentContract | null {
  return normalizeIntentContract({
    taskType,
    categories,
    objective: record?.user?.text || fieldsOf(meta).userText,
    deliverables: taskTypeDefinition(taskType).deliverables,
    successCriteria: verificationStrategy,
    neededCapabilities: categories,
    provenance: { mode: "legacy_archive" },
  });
}
