import type { HostEffectOf, RuntimeDraft } from "../events/index.ts";
import { decidePermission, permissionInput } from "../policy/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { failureText, log } from "./background.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { PermissionSubject } from "./types.ts";

/** The host's verdict on a permission request of the turn or of one of its sub-agents. */
export function decideForTurn(run: RunningTurn, subject: PermissionSubject): "allow" | "deny" | "ask" {
  const mode = run.engine.spawnOptions?.permissionMode ?? "ask";
  const { assessWorkspaceWrite } = run.collaborators;
  const verdict = (asMode: string, nonInteractive: boolean) =>
    decidePermission(asMode, subject.toolName, subject.input, {
      cwd: run.engine.cwd ?? "",
      taskContract: run.turn.activeTaskContract,
      nonInteractive,
      ...(assessWorkspaceWrite && { assessWorkspaceWrite }),
    });
  // An earlier "always" answers for the user, but never for a command that no mode runs unasked.
  const isGranted =
    mode !== "plan" &&
    run.grants.covers(subject) &&
    verdict(mode, false) === "ask" &&
    verdict("full", false) === "allow";
  return isGranted ? "allow" : verdict(mode, run.turn.nonInteractiveTurn);
}

export function takePermissionRequest(run: RunningTurn, effect: HostEffectOf<"permission">): void {
  const view = run.engine.view;
  const callInput = run.turn.activeTools.get(effect.callId)?.input;
  const subject = { toolName: effect.toolName, input: permissionInput(effect, callInput) };
  const verdict = decideForTurn(run, subject);
  if (verdict === "ask" || !view) {
    askPermission(run, effect, subject);
    return;
  }
  const reply = verdict === "allow" ? "once" : "reject";
  void answerPermission(view, effect.requestId, { reply }).then((arrived) => {
    // The engine waits for ever, so an answer that got lost becomes the user's to give.
    if (!arrived && run.turn.open) askPermission(run, effect, subject);
  });
}

function askPermission(
  run: RunningTurn,
  effect: HostEffectOf<"permission">,
  { toolName, input }: PermissionSubject,
): void {
  const { requestId, title, description, decisionReason, suggestions } = effect;
  const request: RuntimeDraft = {
    type: "permission.requested",
    source: "opencode",
    payload: {
      requestId,
      toolName,
      input,
      title,
      description,
      decisionReason,
      suggestions,
      planPreview: "",
      planPreviewTruncated: false,
    },
  };
  run.turn.pendingPermissions.set(requestId, {
    rawRequestId: requestId,
    sessionID: run.engine.view?.sessionID ?? "",
    request,
    grant: { toolName, input },
  });
  run.ingest([request]);
}

export function takeQuestion(run: RunningTurn, effect: HostEffectOf<"question">): void {
  const { requestId, questions } = effect;
  const request: RuntimeDraft = {
    type: "user_question.requested",
    source: "opencode",
    payload: { requestId, questions },
  };
  run.turn.pendingQuestions.set(requestId, {
    questions,
    rawRequestId: requestId,
    sessionID: run.engine.view?.sessionID ?? "",
    request,
  });
  run.ingest([request]);
}

/** Requests that end without an answer. The engine's side of them ends with its run. */
export function cancelRequests(run: RunningTurn): void {
  const { pendingPermissions, pendingQuestions } = run.turn;
  const permissions = [...pendingPermissions.keys()];
  const questions = [...pendingQuestions.keys()];
  pendingPermissions.clear();
  pendingQuestions.clear();
  for (const requestId of permissions) {
    run.ingest([
      { type: "permission.resolved", source: "opencode", payload: { requestId, cancelled: true } },
    ]);
  }
  for (const requestId of questions) {
    run.ingest([{ type: "user_question.resolved", source: "opencode", payload: { requestId } }]);
  }
}

export function answerPermission(
  view: EngineSessionView,
  rawRequestId: string,
  decision: { readonly reply: "once" | "reject"; readonly message?: string },
  sessionID?: string,
): Promise<boolean> {
  return deliver("permission reply failed: %s", () =>
    view.respondPermission(rawRequestId, decision, sessionID ? { sessionID } : {}),
  );
}

/**
 * Sends an answer that the engine waits for, twice if need be. False when it did not arrive. A request that the
 * engine no longer knows was answered, by the first try or by its end.
 */
export async function deliver(failed: string, send: () => Promise<unknown>): Promise<boolean> {
  for (let attempt = 1; attempt <= 2; attempt += 1) {
    try {
      await send();
      return true;
    } catch (error) {
      if (/request not found|NotFoundError/i.test(failureText(error))) return true;
      log.warn(failed, failureText(error));
    }
  }
  return false;
}
