/*
 * Collects notes from the turn, the transcript and the services, and joins those that have
 * something to say into one text for the model. A note with nothing to tell comes back empty and
 * drops out. The notes on files and on the workspace index wait for a service, and each checks
 * after the wait that the turn is still current before its result is used. Capabilities and the
 * procedure card are optional: an error there is logged and costs only that note, while errors
 * from the other notes reach the caller. What was recommended goes back beside the text as a
 * trace.
 */
import { tellChineseDays } from "../../../shared/calendar/index.ts";
import { workIn } from "../../../shared/conversation/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { keepsPrivate } from "../../files/index.ts";
import { resolveSessionPermissionMode } from "../../preferences/index.ts";
import type { TurnPolicy } from "../model/index.ts";
import { currentDateTime, currentDateTimeLine } from "./clock-line.ts";
import type { TurnMemory } from "./context-memory.ts";
import { tellChangedTasks, tellOwnAnswers } from "./own-answers.ts";
import type { TurnAbilities } from "./plan-turn.ts";
import type { ReadableMessage } from "./read-attachments.ts";
import { mustBeCurrent, type StartingTurn } from "./starting-turn.ts";
import type { TurnIntelligence } from "./turn-intelligence.ts";

/**
 * Tells apart two ways of having no text: `injected` false without `error` means that the compact
 * text came out empty, with `error` that building it failed.
 */
export type CapabilityContextTrace = {
  readonly injected: boolean;
  readonly recommendedSkillIds: readonly string[];
  readonly requiredRuntimePackIds: readonly string[];
  readonly error?: string;
};

export interface PlatformContextInput {
  /**
   * Only its files are used here; the words are taken from the turn's raw text.
   */
  readonly message: ReadableMessage;
  readonly intelligence: TurnIntelligence;
  readonly abilities: TurnAbilities;
  readonly memory: TurnMemory;
}

export interface PlatformContext {
  readonly text: string;
  /** Null when the request asks for no ability in particular. */
  readonly capabilityContext: CapabilityContextTrace | null;
}

const log = getLogger("turn-orchestrator");

const MAX_RECOMMENDED_SKILLS = 8;
const CAPABILITY_CONTEXT_MAX_CHARS = 1800;
/**
 * Unavailable packs come before failed ones, so with four unavailable and three failed, the note
 * names the four and the first failed one.
 */
const MAX_NAMED_PACKS = 5;

const PLAN_MODE =
  "Plan mode is on. In this turn no command runs, no file is changed and nothing is sent, whatever the request asks " +
  "for: such a call is refused. Read and search the workspace, and tell the user what you would do. To have it done, " +
  "they choose another mode with the shield button below the message field.";

const NO_BROWSER =
  "Capability readiness: live browser evidence is unavailable for this turn. Continue once using static code " +
  "inspection, state the evidence limitation, and do not claim browser verification.";

/** What the application tells the model besides the user's words: the time, its memory, its abilities. */
export async function buildPlatformContext(
  turn: StartingTurn,
  input: PlatformContextInput,
): Promise<PlatformContext> {
  const { abilities, memory, intelligence } = input;
  // Built ahead of the list because its two results go separate ways: the text into the list, the
  // trace to the caller.
  const capabilities = describeCapabilities(turn, input);
  // The order here is the order in the model's text, and also the order of the work: the two waits
  // run one after the other, and the procedure card is looked up after both.
  const parts = [
    // A character of the user's own answers from its world, and names no sources.
    intelligence.isScene ? currentDateTime() : currentDateTimeLine(),
    tellChineseDays(turn.rawText),
    howLongItWaited(turn),
    isPlanning(turn) ? PLAN_MODE : "",
    describeSpeakerChange(turn),
    memory.trace.deduped ? "" : memory.memory.text,
    tellOwnAnswers(messagesBefore(turn, intelligence)),
    tellChangedTasks(messagesBefore(turn, intelligence), (since) =>
      turn.core.services.schedules.tasksChangedFor(turn.session.id, since),
    ),
    await whatHappenedToFiles(turn, intelligence),
    await retrieveFromWorkspace(turn, intelligence.turnPolicy),
    abilities.advisory?.text,
    limitationOf(abilities),
    capabilities.text,
    recallProcedure(turn, intelligence),
  ];
  // Besides empty strings this drops the undefined that a missing advisory leaves. A blank line
  // separates the rest.
  return { text: parts.filter(Boolean).join("\n\n"), capabilityContext: capabilities.trace };
}

/** In the queue, behind other work of the conversation. */
function howLongItWaited({ admitted }: StartingTurn): string {
  // Rounded down, so 59 seconds give no note and 90 seconds give "1 min". A clock that was set
  // back gives a negative number, and no note either.
  const minutes = Math.floor((Date.now() - admitted.createdAt) / 60_000);
  return minutes > 0
    ? `This message has waited for ${minutes} min. A time in it such as "in an hour" counts from when it was written.`
    : "";
}

/**
 * A mode given with this message goes before the one of the conversation.
 */
const isPlanning = ({ options, session }: StartingTurn): boolean =>
  (options.permissionMode ?? resolveSessionPermissionMode(session)) === "plan";

/** A message that was offered a schedule and is now to be done at once has a note of its own. */
const messagesBefore = ({ turnId, options }: StartingTurn, { committedMessages }: TurnIntelligence) =>
  committedMessages.filter((message) => ![turnId, options.repeatedTurnId].includes(message.turnId ?? ""));

/**
 * Since the last turn began that the model answered: what the user rejects while it runs is news for this one, and the
 * card of a schedule told the model nothing.
 */
async function whatHappenedToFiles(
  turn: StartingTurn,
  { committedMessages }: TurnIntelligence,
): Promise<string> {
  const { core, session, project, turnId } = turn;
  const earlier = committedMessages.filter((message) => message.turnId !== turnId);
  // The application's own answers have a null `engine` and are passed over, so the period reaches
  // back beyond them.
  const answered = earlier.findLast(({ role, meta }) => role === "assistant" && meta?.engine);
  // What a first turn has left behind that the application's end broke off is news as well.
  const last = earlier.find((message) => !answered || message.turnId === answered.turnId);
  if (!project?.path) return "";
  // Before a first message that came to nothing, others may have been taken back.
  const since = last ? Date.parse((answered ? last.timestamp : session.createdAt) ?? "") || 0 : null;
  // `since` is the time of the first message of the last answered turn. If the engine has answered
  // nothing yet it is the creation of the conversation, and null if there is no earlier message at
  // all. A date that cannot be read becomes 0, which puts the start at 1970.
  const told = await core.services.workspace.fileVerdictsSince(since, session.id, project.path);
  // The turn may have ended during the wait, and its notes must not go on into a later step.
  mustBeCurrent(turn);
  return told;
}

/**
 * The engine's history does not say who gave an answer, or by which text, and a model goes on with the voice and the facts
 * that it finds there.
 */
function describeSpeakerChange({ core, session, state }: StartingTurn): string {
  const snapshot = state.characterWorldsSnapshot;
  const change =
    snapshot && core.services.characterDrafts.speakerChange(session.id, snapshot.characterRevisionId);
  // Also the way out when the turn has no character snapshot.
  if (!change) return "";
  // The change has two shapes: `revised` names a character whose card is different now, `from` and
  // `to` name a switch of speaker.
  if ("revised" in change)
    return (
      `The card of ${JSON.stringify(change.revised)} has changed since your last answer. It goes before what was said ` +
      "earlier, also in a draft that the user has agreed to: correct that by it, and tell them."
    );
  // Null stands for answers without a role. Other names are quoted as JSON, so quotation marks or
  // line breaks in them stay inside the name.
  const voice = (name: string | null) => (name === null ? "yourself, in no role" : JSON.stringify(name));
  return (
    `Who answers has changed. The answers before this message were given as ${voice(change.from)}. ` +
    `From this message on you answer as ${voice(change.to)}, and do not go on in the earlier voice.`
  );
}

async function retrieveFromWorkspace(turn: StartingTurn, policy: TurnPolicy): Promise<string> {
  const { core, project, rawText: query } = turn;
  // Off unless the variable is exactly "1"; a fast turn skips the search even then, and so does
  // one without a project folder.
  const wanted = process.env.TOVIX_WORKSPACE_AUTOINJECT === "1" && policy.rigor !== "fast";
  if (!wanted || !project?.path) return "";
  const hits = await core.services.workspaceIndex.retrieveWorkspaceContext({
    workspacePath: project.path,
    query,
  });
  mustBeCurrent(turn);
  return hits;
}

/**
 * Readiness is null when the preparation was skipped, which gives no note, just like any status
 * other than "degraded".
 */
function limitationOf({ readiness }: TurnAbilities): string {
  if (readiness?.status !== "degraded") return "";
  // If web-automation is among them, the browser text is used alone, and the other missing packs
  // are not listed.
  const missing = [...readiness.unavailablePackIds, ...readiness.failedPackIds];
  return missing.includes("web-automation")
    ? NO_BROWSER
    : `Capability readiness: optional task tooling could not be prepared (${missing.slice(0, MAX_NAMED_PACKS).join(", ")}). ` +
        "Continue once with the listed fallback capabilities and state any verification limitation. Where the request " +
        "does not need such tooling, there is none.";
}

function describeCapabilities(
  { core, rawText }: StartingTurn,
  { message, intelligence, abilities }: PlatformContextInput,
): { text: string; trace: CapabilityContextTrace | null } {
  const { capabilities } = core.services;
  // One question for all three calls, so that the decision, the recommendation and the text rest
  // on the same words, files and policy.
  const question = {
    text: workIn(rawText),
    files: message.files,
    dependencyAdvisory: abilities.advisory,
    turnPolicy: intelligence.turnPolicy,
  };
  try {
    // A null trace says that no context was wanted, unlike a trace with `injected` false.
    if (!capabilities.shouldInjectCapabilityContext(question)) return { text: "", trace: null };
    const skills = capabilities.recommendSkillCapabilityGraph({
      ...question,
      maxSkills: MAX_RECOMMENDED_SKILLS,
    });
    // Made from the question and not from `skills`, which go into the trace alone. The trace can
    // therefore name skills although the text is empty.
    const text = capabilities.compactCapabilityContext({
      ...question,
      maxChars: CAPABILITY_CONTEXT_MAX_CHARS,
    });
    const trace = {
      injected: Boolean(text),
      recommendedSkillIds: skills.map(({ id }) => id),
      requiredRuntimePackIds: [
        ...new Set(skills.flatMap(({ requiredRuntimePacks }) => requiredRuntimePacks)),
      ],
    };
    return { text, trace };
  } catch (error) {
    log.warn("capability context left out: %s", errorMessage(error));
    const none = { injected: false, recommendedSkillIds: [], requiredRuntimePackIds: [] };
    // The message is kept in the trace as well as in the log, so the caller can tell a failure
    // from an empty result.
    return { text: "", trace: { ...none, error: errorMessage(error) } };
  }
}

function recallProcedure(
  { core, session, project, rawText }: StartingTurn,
  { taskContract }: TurnIntelligence,
): string {
  try {
    // Without an intent contract the request counts as "new". `onlyOf` is passed only for a folder
    // that keeps something private, and then holds this conversation's id.
    return core.services.context.buildProcedureCardContext({
      projectId: session.projectId,
      text: workIn(rawText),
      relation: taskContract.intentContract?.relation ?? "new",
      requireExplicitReuse: true,
      ...(keepsPrivate(project?.path ?? "") && { onlyOf: session.id }),
    });
  } catch (error) {
    // The turn goes on without the card.
    log.warn("procedure card left out: %s", errorMessage(error));
    return "";
  }
}
