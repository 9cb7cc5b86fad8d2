/*
 * Turns one user message into the contract that records its task class, its relation to the task
 * before and the policies its answer must meet. The trimmed text is classified first, then merged
 * with the previous task's snapshot if the message inherits from it, and the merged class feeds
 * the policy builders. Workspace detection sits behind one shared closure, so classification and
 * grounding see the same result. An inactive task leaves early with the policies alone and carries
 * no workspace or registry fields.
 */
import type { ConversationMessage, TaskContract } from "../../../shared/records/index.ts";
import { buildExternalFactPolicy, inheritExternalFactIntent } from "../../evidence/index.ts";
import { requestEdges } from "../../words/index.ts";
import {
  classifyTask,
  extractNegativeConstraints,
  REQUEST_WORDS,
  SOFTWARE_CATEGORIES,
  TASK_TYPE_SCHEMA_VERSION,
  type TaskClassification,
  type TaskIntelligenceRegistry,
  type TaskRequest,
} from "../classify/index.ts";
import {
  buildIntentContract,
  findEarlierSourceContent,
  findLatestTaskContractSnapshot,
  isInheritedRelation,
  relationForText,
  type TaskContractSnapshot,
} from "../intent/index.ts";
import { buildEvidencePolicy } from "./evidence-policy.ts";
import {
  buildImpactChecklist,
  buildSourceCoveragePolicy,
  buildVerificationStrategy,
  buildWorkspaceGroundingPolicy,
  isPureExternalFactClassification,
} from "./policies.ts";
import SENTENCES from "./sentences.json" with { type: "json" };
import { bareWorkspace, detectWorkspaceProfile, type WorkspaceDetection } from "./workspace-detection.ts";

export interface TaskQuestion extends TaskRequest {
  /** The workspace's folder, or "". */
  readonly projectPath: string;
  /** The conversation before this turn, oldest first. */
  readonly messages: readonly ConversationMessage[];
  /** As the conversation's summary or a task core has stored it. */
  readonly previousIntentContract: unknown;
}

/** What kind of task a message is, how it stands to the one before, and what its answer owes. */
export function buildTaskContract(question: TaskQuestion, registry: TaskIntelligenceRegistry): TaskContract {
  const { files, projectPath } = question;
  const text = requestEdges(question.text.trim());
  const previous = findLatestTaskContractSnapshot(question.messages, question.previousIntentContract);
  // With no earlier task the words are not examined, so "继续" as a first message is simply "new".
  const relation = previous ? relationForText(text) : "new";
  // "Make it shorter" asks for no new research: under that task's contract it would fail for having done none.
  const restylesResearch = previous?.taskType === "external_fact" && REQUEST_WORDS.restyle.occursIn(text);
  // Null here cuts both ways of inheriting: the class below stays the message's own, and the
  // intent contract gets nothing to build on.
  const inherited = isInheritedRelation(relation) && !restylesResearch ? previous : null;
  // Small talk must not wait for a look at the workspace, which may lie on a network drive.
  let found: WorkspaceDetection | undefined;
  // Detects at most once per contract, since later callers get the stored result.
  const findProject = () => {
    found ??= detectWorkspaceProfile(projectPath, registry);
    return found;
  };
  // A previous task with a software category answers this without a detection. Only otherwise do
  // the workspace's markers decide.
  const isAmidSoftware = () =>
    previous?.categories.some((id) => SOFTWARE_CATEGORIES.includes(id)) || findProject().signals.length > 0;
  const classified = classifyTask({ text, files, isAmidSoftware }, registry);
  const task = inherited ? continueTask(classified, inherited) : classified;

  // The raw intent is split off because it only feeds the policy built next. The spread into the
  // result must not carry it along.
  const { externalFactIntent, ...classAndIntents } = task;
  const externalFactPolicy = buildExternalFactPolicy(externalFactIntent);
  const negativeConstraints = extractNegativeConstraints(text);
  const verificationStrategy = buildVerificationStrategy(task.taskType, registry);
  const intentContract = buildIntentContract({
    ...task,
    ...{ text, relation, verificationStrategy, negativeConstraints },
    inherited: inherited?.intentContract ?? null,
  });
  const workspace = workspaceOf(task, findProject);
  // Earlier source content is sought only when the message brings no files of its own.
  const policies = {
    ...classAndIntents,
    negativeConstraints,
    externalFactPolicy,
    priorSourceContentEvidence: files.length ? null : findEarlierSourceContent(question.messages),
    evidencePolicy: buildEvidencePolicy(task, externalFactPolicy),
    sourceCoveragePolicy: buildSourceCoveragePolicy(text, task),
    workspaceGroundingPolicy: buildWorkspaceGroundingPolicy(text, task, workspace),
    intentContract,
  };
  if (!task.active || !intentContract) return policies;

  return {
    ...policies,
    schemaVersion: TASK_TYPE_SCHEMA_VERSION,
    projectPath,
    workspaceProfile: workspace.type,
    workspaceSignals: workspace.signals,
    registryVersion: registry.remoteVersion || "local-default",
    platformRules: SENTENCES.platformRules,
    checklist: buildImpactChecklist(task, workspace, registry),
    verificationStrategy,
  };
}

/** A follow-up that is no task by its own words is the previous task once more. */
function continueTask(own: TaskClassification, previous: TaskContractSnapshot): TaskClassification {
  // After an active code task, "继续" is inactive by its own words and takes over. A message that is
  // itself a task does not, and with another task type it is returned unchanged. With the same
  // type it gains only the inherited external fact intent.
  const takesOver = !own.active && previous.active;
  if (!takesOver && own.taskType !== previous.taskType) return own;
  const externalFactIntent = inheritExternalFactIntent(previous.taskType, own.externalFactIntent, previous);
  if (!takesOver) return { ...own, externalFactIntent };
  // Intents of the snapshot win, and the message's own fill in where the snapshot holds none.
  return {
    active: true,
    kind: previous.kind,
    taskType: previous.taskType,
    categories: previous.categories,
    contentIntent: previous.contentIntent ?? own.contentIntent,
    programIntent: previous.programIntent ?? own.programIntent,
    semanticIntent: previous.semanticIntent ?? own.semanticIntent,
    externalFactIntent,
  };
}

/**
 * The order avoids needless detection: neither an inactive task nor pure research calls
 * findProject here.
 */
function workspaceOf(task: TaskClassification, findProject: () => WorkspaceDetection): WorkspaceDetection {
  if (!task.active) return bareWorkspace("unknown");
  return isPureExternalFactClassification(task) ? bareWorkspace("external-research") : findProject();
}
