/*
 * Takes one user message from request to dispatched engine turn. `_startTurn` runs the whole
 * sequence as a round of `loopRounds`, and the steps in `startTurn` hand on one `turn` object that
 * `openTurn` makes from the checked request. Planning, abilities, runner and attachments each give
 * a piece that `buildEngineInput` joins, and dispatch comes last. A step can stop the sequence in
 * two ways: by throwing `StartEnded`, or, for a schedule offer, by returning a result.
 */
import type { Attachment } from "../../../shared/records/index.ts";
import { closeCopiesElsewhere, lookForPrivatePlaces } from "../../files/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import { trustedSourceTaskCore } from "../../tasks/index.ts";
import { takeInWaitingSkills } from "../finish/terminal/learned-skills.ts";
import type { TurnCore, TurnStarted, TurnStartMethods, TurnStartOptions } from "../model/index.ts";
import { announceTurn, askDispatchHooks, tellGoneModel, tellPrivateNews } from "./announce-turn.ts";
import { checkRequest } from "./check-request.ts";
import { dispatchTurn } from "./dispatch-turn.ts";
import { buildEngineInput } from "./engine-input.ts";
import { giveWay } from "./give-way.ts";
import { offerSchedule } from "./offer-schedule.ts";
import { commitUserMessage, openTurn } from "./open-turn.ts";
import { planTurn, prepareAbilities, prepareLegalKnowledge } from "./plan-turn.ts";
import { prepareRunner, runnerToDispatchTo } from "./prepare-runner.ts";
import { findWorkspaceCandidates, readAttachments } from "./read-attachments.ts";
import { noticeSink, StartEnded } from "./starting-turn.ts";
import { captureTaskCore, compactBeforeTurn } from "./task-core.ts";
import { keepWorkspaceAsItIs } from "./workspace-versions.ts";

export function createTurnStartMethods(core: TurnCore): TurnStartMethods {
  return {
    async _startTurn(session, text, files, options) {
      try {
        return await core.services.loopRounds.run(() => startTurn(core, session, text, files, options));
      } catch (error) {
        // `StartEnded` carries a finished answer, so the caller gets it as a normal return value.
        // Any other error stays a rejection.
        if (error instanceof StartEnded) return error.result;
        throw error;
      }
    },
  };
}

/** Turns a user message into a running engine turn. A step that can't go on ends the turn and throws its answer. */
async function startTurn(
  core: TurnCore,
  session: SessionRecord,
  text: string,
  files: readonly Attachment[],
  options: TurnStartOptions,
): Promise<TurnStarted> {
  const learned = takeInWaitingSkills(core, session.id);
  // Looked up again because the caller's `session` may be older than the stored one. The caller's
  // record serves when none is found.
  const current = core.services.sessionManager.findById(session.id) ?? session;
  const request = await checkRequest(core, current, text, files, options);
  // Reading many messages that came together has filled this round already.
  await core.services.loopRounds.giveWay();
  const turn = openTurn(request);
  keepWorkspaceAsItIs(turn);
  // The user may have renamed or copied what they keep private.
  const news = turn.project?.path ? await lookForPrivatePlaces(turn.project.path, session.id) : null;
  await prepareLegalKnowledge(turn);
  const userCommitted = commitUserMessage(turn);
  // The message no longer waits, although its row leaves the queue only when the engine has it.
  if (options.fromQueue) core._emitQueue(session.id);
  // `noticeSink` needs an open turn, so what was learned at the top is held until here, where the
  // user's message is already committed.
  if (learned) noticeSink(turn)(learned);
  tellGoneModel(turn);
  tellPrivateNews(turn, news);
  // An offer is the answer to the whole start: no plan is made and no runner is prepared for this
  // message.
  const offered = await offerSchedule(turn, userCommitted);
  if (offered) return offered;
  await giveWay(turn);

  const sourceTaskCore = trustedSourceTaskCore(
    turn.session.id,
    turn.admitted.ownerScope,
    turn.options.sourceTaskCore,
  );
  const intelligence = planTurn(turn, sourceTaskCore);
  const abilities = await prepareAbilities(turn, intelligence);
  await giveWay(turn);
  const ensured = await prepareRunner(turn);

  const message = await readAttachments(turn);
  await findWorkspaceCandidates(turn, intelligence.turnPolicy);
  await giveWay(turn);
  const input = await buildEngineInput(turn, { message, intelligence, abilities, ensured });
  await giveWay(turn);
  captureTaskCore(turn, { message, abilities, input, sourceTaskCore });
  await compactBeforeTurn(turn, ensured.runner, input.payload);
  await giveWay(turn);

  announceTurn(turn, input.payload);
  // Compared before the hooks receive the payload, so it tells only whether building the input
  // changed the user's words.
  const textChanged = input.payload.text !== turn.rawText;
  await askDispatchHooks(turn, input.payload);
  // The runner is asked for again here, since `ensured` dates from before several awaited steps.
  await dispatchTurn(turn, await runnerToDispatchTo(turn, ensured), input, textChanged);
  // Goes through all of the user's folders. Earlier, it would hold the prompt up.
  if (turn.project?.path) void closeCopiesElsewhere(turn.project.path);
  return { ok: true, turnId: turn.turnId, userCommitted };
}
