/*
 * Turns a message into a routed request, or throws `StartEnded` with the refusal. A busy workspace
 * is refused first; then the files are completed with the documents that the text mentions, their
 * places are judged, and open copies are put in. The model is chosen last, because the choice
 * takes the final files into account. Each step passes on a wider request object and leaves the
 * earlier one as it was.
 */
import type { Attachment } from "../../../shared/records/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { untilJudged, withOpenCopies } from "../../files/index.ts";
import type { ModelRoute } from "../../models/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import {
  MANAGED_MODEL_CONFIG_SEND_TIMEOUT_MS,
  type TurnCore,
  type TurnStartOptions,
} from "../model/index.ts";
import { allowImageFileParts, modelRouteFailure, resolveTurnModel } from "./model-route.ts";
import { mustNotBeCancelled, type RoutedRequest, StartEnded, type StartRequest } from "./starting-turn.ts";
import { isWorkspaceVersionBusy } from "./workspace-versions.ts";

const log = getLogger("turn-orchestrator");

/** Refuses what can't start, and chooses the model. The conversation is not touched yet. */
export async function checkRequest(
  core: TurnCore,
  session: SessionRecord,
  text: string,
  attachments: readonly Attachment[],
  options: TurnStartOptions,
): Promise<RoutedRequest> {
  const { projectManager, models } = core.services;
  const project = projectManager.find(session.projectId);
  if (isWorkspaceVersionBusy(core, session))
    throw new StartEnded({ ok: false, error: "WORKSPACE_VERSION_BUSY", retry: true });

  const given = options.admittedTurnInput;
  // An admitted input that belongs to another conversation is ignored, not refused.
  const admitted = given?.sessionId === session.id ? given : null;
  // `attachments` keeps what the caller gave; `files` is what grows with the steps below.
  const plain = { core, session, options, rawText: text.trim(), admitted, project, attachments };
  const files = await withMentionedDocuments({ ...plain, files: attachments });
  const workspace = project?.path ?? "";
  // The source path wins over the path. A file with neither yields an empty list, which `flatMap`
  // drops.
  const places = files.flatMap(({ path, sourcePath }) => sourcePath || path || []);
  await untilJudged(workspace, places, session.id);
  const request = { ...plain, files: withOpenCopies(files, workspace, session.id) };
  const route = await routeRequest(request);
  return { ...request, route, allowImageFileParts: allowImageFileParts(models, route) };
}

/**
 * Gives the files unchanged when documents are to be skipped, the session has no project folder,
 * or the lookup fails: a mention that can't be resolved does not stop the message.
 */
async function withMentionedDocuments(request: StartRequest): Promise<readonly Attachment[]> {
  const { core, options, project, rawText, files } = request;
  if (options.skipDocument || !project?.path) return files;
  const { workspace } = core.services;
  try {
    const mentioned = await workspace.resolveMentionedDocumentFiles(rawText, project.path, files);
    return workspace.mergeMentionedDocumentFiles(files, mentioned.files);
  } catch (error) {
    log.warn("mentioned documents not resolved: %s", errorMessage(error));
    return files;
  }
}

/** Fetches fresh model settings at most once, when the present ones are too old to choose or to send with. */
async function routeRequest(request: StartRequest): Promise<ModelRoute> {
  const { core, session, options } = request;
  const { engine, runnerPool } = core.services;
  // Shared by both places that may refresh, so a refresh for a stale catalog rules out a second
  // one for the service settings.
  let refreshed = false;
  const refresh = async (reason: string) => {
    refreshed = true;
    const answer = await engine.refreshRemoteConfigForSend({
      force: true,
      timeoutMs: MANAGED_MODEL_CONFIG_SEND_TIMEOUT_MS,
      repairManagedService: true,
      reason,
    });
    // The user may have cancelled during the fetch, so this comes before anything is done with its
    // answer.
    mustNotBeCancelled(request);
    return answer.ok;
  };

  let route = await chooseModel(request);
  if (!route.ok && route.error === "MODEL_CATALOG_STALE") {
    await refresh("model_catalog_stale");
    route = await chooseModel(request);
  }
  mustHaveRoute(route);
  if (options.skipPreflight) return route;

  // Reads `route` when it is called, so the second diagnosis below judges the newly chosen model.
  const diagnose = () => engine.diagnoseSendBlocker(session.id, { modelExecution: route.execution ?? null });
  let blocker = diagnose();
  if (blocker?.error === "SERVICE_MODEL_CONFIG_UNAVAILABLE" && !refreshed) {
    // The runner that is there was made for the old settings.
    if (await refresh("service_model_config_unavailable")) runnerPool.terminateSession(session.id);
    // Chosen again even if the refresh was not ok; the diagnosis after it then decides whether the
    // blocker stands.
    route = await chooseModel(request);
    mustHaveRoute(route);
    blocker = diagnose();
  }
  if (blocker) throw new StartEnded({ ok: false, error: blocker.error, detail: blocker.detail });
  return route;
}

const chooseModel = ({ core, session, options, rawText, files }: StartRequest): Promise<ModelRoute> =>
  resolveTurnModel(core.services, { options, text: rawText, files, sessionId: session.id });

function mustHaveRoute(route: ModelRoute): void {
  if (!route.ok) throw new StartEnded(modelRouteFailure(route));
}
