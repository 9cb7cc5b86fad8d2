/*
 * Assembles the text and the settings that the engine receives for one turn, and keeps them as the
 * payload on the turn's state. The text starts from the message with its attachments read, or from
 * the caller's replacement, and each step then adds to what the step before returned: a reminder
 * of the conversation, platform context, instructions about earlier turns, and the task contract
 * at the end. The session's committed messages decide which instructions about earlier turns
 * apply, and the searches among them skip the turn being started.
 */
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { addLayersToEngineText, extractLayerText } from "../../engine-text/index.ts";
import { normalizeRequiredTools } from "../../runtime/index.ts";
import { turnIdOf } from "../../store/index.ts";
import { buildSubagentIsolationHint, LEFT_TO_MESSAGE, withTaskContractPrefix } from "../../tasks/index.ts";
import { type EnginePayload, type EnginePayloadTrace, hasNewWords } from "../model/index.ts";
import { applyInternalRecoveryLayer } from "../recovery/internal-layer.ts";
import { attemptsAtRequest } from "../recovery/replaced-answer.ts";
import { compileCharacterContext } from "./character-context.ts";
import { recallContextMemory, type TurnMemory } from "./context-memory.ts";
import { tellCutOffCalls } from "./cut-off-calls.ts";
import { routeTrace } from "./model-route.ts";
import { isOwnAnswer } from "./own-answers.ts";
import type { TurnAbilities } from "./plan-turn.ts";
import { buildPlatformContext } from "./platform-context.ts";
import type { ReadyRunner } from "./prepare-runner.ts";
import type { ReadableMessage } from "./read-attachments.ts";
import { hasHistory, rehydrate } from "./rehydration.ts";
import { tellHiddenMails } from "./sent-mails.ts";
import { engineTextOfUser, type StartingTurn } from "./starting-turn.ts";
import type { TurnIntelligence } from "./turn-intelligence.ts";

export interface EngineInputParts {
  readonly message: ReadableMessage;
  readonly intelligence: TurnIntelligence;
  readonly abilities: TurnAbilities;
  readonly ensured: ReadyRunner;
}

export interface EngineInput {
  readonly payload: EnginePayload;
  readonly memory: TurnMemory;
}

/**
 * Ends without a space, because the sentence that names the changed files brings its own.
 */
const AGAIN =
  "This request is made once more, and your next answer takes the place of the last one, which stands if this turn is broken off. A mail or a form that was sent for that one has gone out: do not send it a second time unless the user says so. What earlier attempts have changed, in files and elsewhere, stands too, unless the user has taken it back: look at it, do not do the same on top of it, and do only what is missing. If another result is wanted, start from the files as they were before those attempts, and keep what others have written there since.";

/** The engine's history shows the request of that turn as if it still waited for its answer. */
const BROKEN_OFF =
  "The application ended in the middle of the turn before, so nobody knows how far its request got. The user was told that it is not repeated automatically: do not carry it out or go on with it unless this message asks for that.";

/**
 * The opposite of BROKEN_OFF: here the earlier request is to be finished, there it must be left
 * alone.
 */
const LEFT_OPEN =
  "The turn before broke off without a final answer while this message was waiting. What was asked there still holds, as far as this message does not change it: look at the present state, do what is left of it without repeating what is done, and do what this message asks.";

/**
 * The omitted parts come from the abilities and the route, so buildEngineInput adds them after the
 * text is built.
 */
type TextTrace = Omit<EnginePayloadTrace, "dependencyAdvisory" | "capabilityReadiness" | "modelRoute">;

/** Builds what the engine gets for the turn, and keeps it as the turn's payload. */
export async function buildEngineInput(turn: StartingTurn, parts: EngineInputParts): Promise<EngineInput> {
  const { options, state, route, rawText, turnId, displayFiles, allowImageFileParts } = turn;
  const { message, intelligence, abilities } = parts;
  const { text, trace, memory } = await buildEngineText(turn, parts);
  const { advisory } = abilities;
  // The lists are copied, so adding to the originals later doesn't change the payload. A rescue
  // attempt or a document check counts as nonInteractive too, but isUnattended appears only when
  // the caller asked for it: a rescue with options.nonInteractive false gets nonInteractive true
  // and no isUnattended key.
  const payload: EnginePayload = {
    rawText,
    text,
    turnId,
    taskRunId: turn.core.services.tasks.taskOfTurn(state.sessionId).taskRun?.id ?? "",
    files: [...message.files],
    displayFiles: [...displayFiles],
    allowImageFileParts,
    model: route.model ?? null,
    taskContract: state.taskContract,
    turnPolicy: intelligence.turnPolicy,
    nonInteractive:
      options.nonInteractive === true || state.wasRescueAttempt || state.documentDeliveryRecovery,
    ...(options.nonInteractive && { isUnattended: true }),
    requiredSuccessfulTools: normalizeRequiredTools(options.requiredSuccessfulTools),
    trace: {
      ...trace,
      dependencyAdvisory: advisory && {
        injected: Boolean(advisory.text),
        requiredPackIds: [...advisory.requiredPackIds],
        missingPackIds: [...advisory.missingPackIds],
        installingPackIds: [...advisory.installingPackIds],
      },
      capabilityReadiness: abilities.readiness,
      modelRoute: routeTrace(route),
    },
  };
  state.enginePayload = payload;
  // Works on the same object that the state already holds, so a change made to the payload there
  // shows in both. It is awaited before the payload is returned.
  await compileCharacterContext(turn, payload, parts.ensured.runner);
  return { payload, memory };
}

async function buildEngineText(
  turn: StartingTurn,
  parts: EngineInputParts,
): Promise<{ text: string; trace: TextTrace; memory: TurnMemory }> {
  const { options, state, rawText } = turn;
  const { message, intelligence } = parts;
  const { taskContract, turnPolicy } = intelligence;
  // Text of blanks alone counts as none: "  " is trimmed to "", and the message's text stays.
  const given = withEngineText(message.text, options.engineText?.trim());

  const continued = continueConversation(turn, parts, given);
  const { rehydrated, shortFollowup } = continued;
  const coldStart = parts.ensured.coldStart === true;
  // The order is fixed: recall needs to know whether the conversation was retold or a short
  // follow-up was recognised, and the platform context in turn needs the recalled memory.
  const memory = await recallContextMemory(turn, intelligence, { coldStart, rehydrated, shortFollowup });
  const platform = await buildPlatformContext(turn, { ...parts, memory });
  let text = addLayersToEngineText(continued.text, { platformContext: platform.text });

  // The prompt of a check of documents says itself what is to be done.
  const isDocumentCheck = state.documentDeliveryRecovery;
  // Judged by the user's raw words, so the layers added above have no influence on it. An empty
  // hint also makes subagentIsolation null in the trace.
  const isolation = isDocumentCheck ? "" : buildSubagentIsolationHint({ text: rawText, turnPolicy });
  text = addLayersToEngineText(text, { executionConstraints: isolation });
  text = applyInternalRecoveryLayer(text, options.recovery);
  if (options.replacedMessageIds?.length)
    text = addLayersToEngineText(text, { executionConstraints: AGAIN + nameChangedFiles(turn) });
  const hiddenMails = tellHiddenMails(turn, intelligence.committedMessages);
  text = addLayersToEngineText(text, { executionConstraints: hiddenMails });
  // Serves only the notice about cut-off calls. Unlike the next search, it also finds an answer
  // that this turn replaces.
  const before = intelligence.committedMessages.findLast(
    (message) => message.turnId !== turn.turnId && hasWorked(message),
  );
  // Replaced answers are left out here, since AGAIN already speaks of them. Requests whose
  // dispatch was blocked are included, although no work is recorded for them.
  const last = intelligence.committedMessages.findLast(
    (message) =>
      message.turnId !== turn.turnId &&
      !options.replacedMessageIds?.includes(message.id ?? "") &&
      (hasWorked(message) || isUnanswered(message)),
  );
  // Only the latest match counts. If turn A ended with an unknown outcome and turn B then
  // completed with a real answer, the search stops at B and nothing is added. If B was the
  // application's own answer, it is passed over, A is found and the notice is added.
  if (last?.record?.terminal === "turn.dispatch_outcome_unknown" || (last && isUnanswered(last)))
    text = addLayersToEngineText(text, { executionConstraints: BROKEN_OFF });
  // A stalled turn counts even when it used no tools, which hasWorked alone would pass over.
  const unfinished = intelligence.committedMessages.findLast(
    (message) =>
      message.turnId !== turn.turnId && (hasWorked(message) || message.record?.terminal === "turn.stalled"),
  );
  if (hasNewWords(options) && isLeftToMessage(turn, unfinished))
    text = addLayersToEngineText(text, { executionConstraints: LEFT_OPEN });
  text = addLayersToEngineText(text, { executionConstraints: tellCutOffCalls(before) });
  if (!isDocumentCheck) text = withTaskContractPrefix(text, taskContract);

  // Only picks the reason written to the trace; the text is the same either way.
  const covers = turnPolicy.rigor === "coverage" || turnPolicy.requiresSourceCoverage;
  // The first two flags are kept apart: preflightTextChanged compares the message before the
  // caller's text replaces it, so such a replacement shows only in customEngineText.
  const trace: TextTrace = {
    preflightTextChanged: message.text !== engineTextOfUser(rawText),
    customEngineText: given !== message.text,
    rehydrated,
    shortFollowupContext: shortFollowup,
    subagentIsolation: isolation
      ? { enabled: true, reason: covers ? "coverage_policy" : "broad_research_task" }
      : null,
    capabilityContext: platform.capabilityContext,
    contextMemory: memory.trace,
    taskContract: state.taskContract !== null,
  };
  return { text, trace, memory };
}

function isLeftToMessage({ core, session }: StartingTurn, before: ConversationMessage | undefined): boolean {
  // Without a turn id there is nothing to look up, and a completed turn left nothing open.
  if (!before?.turnId || before.record?.terminal === "turn.completed") return false;
  const { tasks } = core.services.sessionManager;
  // With no recovery noted for that turn the comparison is false, so LEFT_OPEN is not added.
  return tasks.getParentClosureRecovery(session.id, before.turnId)?.reason === LEFT_TO_MESSAGE;
}

/** A model that takes them for unchanged would raise a price twice. */
function nameChangedFiles({ core, session, turnId }: StartingTurn): string {
  const turns = attemptsAtRequest(core, session.id, turnId).map((answer) => ({
    turnId: turnIdOf(answer) ?? "",
    fileChanges: answer.record?.fileChanges ?? [],
  }));
  const names = core.services.workspace.nameFilesLeftBy(session.id, turns);
  // Without names the empty string is returned, and AGAIN stays as it is.
  return names && ` They have changed these files: ${names}.`;
}

/**
 * What a turn left open is still open after a card of the application's own, and after a message that came to nothing, as
 * one does while the network is not back yet.
 */
function hasWorked(message: ConversationMessage): boolean {
  const { terminal, tools = [] } = message.record ?? {};
  // A completed turn counts even if it used no tools, unless the application wrote the answer
  // itself.
  if (terminal === "turn.completed") return !isOwnAnswer(message);
  // Any other ending counts only if tools were used. A message without a record has neither, so
  // the search goes on to older ones.
  return terminal === "turn.dispatch_outcome_unknown" || tools.length > 0;
}

/** The engine may have its request all the same. */
const isUnanswered = ({ record }: ConversationMessage): boolean =>
  record?.terminal === "turn.dispatch_blocked";

/** The caller's text takes the place of the user's words. What was read from the attachments stays. */
function withEngineText(messageText: string, engineText: string | undefined): string {
  if (!engineText) return messageText;
  // Has to be read from the message's text, because the replacement below doesn't contain it.
  const extractedContext = extractLayerText(messageText, "extracted_attachments");
  return addLayersToEngineText(engineTextOfUser(engineText), { extractedContext });
}

/** Reminds the engine of the conversation where its own memory doesn't reach. */
function continueConversation(
  { core, session, project, turnId, rawText }: StartingTurn,
  { intelligence, ensured }: EngineInputParts,
  given: string,
): { text: string; rehydrated: boolean; shortFollowup: boolean } {
  const { context } = core.services;
  const { committedMessages, sessionSummary: summary } = intelligence;
  // The current turn's own message must not be retold to the engine as history.
  const messages = committedMessages.filter((message) => message.turnId !== turnId);
  // A cold start is reported only if there is something to retell; a new session with no history
  // goes on as a normal one.
  const resumed = rehydrate(core, session.id, {
    coldStart: ensured.coldStart === true && hasHistory({ messages, summary }, rawText),
    usedResume: ensured.usedResume === true,
    session,
    messages,
    project,
    userText: given,
    summary,
  });
  // "And then?" moves a scene on. It asks about no work, and the role would be lost over these instructions.
  if (intelligence.isScene)
    return { text: resumed.text, rehydrated: resumed.rehydrated, shortFollowup: false };
  // Builds on the text that rehydrate returned, so both reminders can stand together, while the
  // user's raw words are passed separately as userText.
  const followup = context.withShortFollowupContext({
    userText: rawText,
    engineText: resumed.text,
    messages,
    summary,
  });
  return { text: followup.text, rehydrated: resumed.rehydrated, shortFollowup: followup.applied };
}
