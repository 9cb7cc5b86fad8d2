import path from "node:path";
import { firstText, firstUnits, type LooseRecord, textOf } from "../../shared/values/index.ts";
import { userHome } from "../config/index.ts";
import type { ProjectRecord } from "../projects/index.ts";
import type { SessionRecord } from "../sessions/index.ts";
import { type ControlContext, ControlRefusal } from "./types.ts";

const DEFAULT_TITLE = "Tovix CLI";
const TITLE_LENGTH = 80;

const idOf = (body: LooseRecord) => firstText(textOf(body.sessionId).trim(), textOf(body.resume).trim());

/** The conversation that a request names, archived and hidden ones included. */
export function findConversation({ sessions }: ControlContext, body: LooseRecord): SessionRecord {
  const session = sessions.findById(idOf(body));
  if (!session) throw new ControlRefusal(404, "SESSION_NOT_FOUND");
  return session;
}

/** A request that names no conversation gets a new one in its workspace. */
export function findOrCreateConversation(context: ControlContext, body: LooseRecord): SessionRecord {
  if (idOf(body)) return findConversation(context, body);
  const title = firstUnits(textOf(body.title) || DEFAULT_TITLE, TITLE_LENGTH);
  return behindThePage(context, () => context.sessions.create(workspaceOf(context, body).id, title));
}

/** What is new becomes active, and the page would jump there in the middle of the user's work. */
export function behindThePage<Result>(context: ControlContext, create: () => Result): Result {
  const { projects, sessions } = context;
  const shown = { projectId: projects.getActive()?.id, sessionId: sessions.activeSessionId };
  try {
    return create();
  } finally {
    if (context.hasWindow()) {
      if (shown.projectId) projects.switchTo(shown.projectId);
      sessions.switchTo(shown.sessionId);
    }
  }
}

/** The folder that a request names, or where its caller runs. */
export function workspaceFolderOf({ projects }: ControlContext, body: LooseRecord): string {
  const folder = path.resolve(textOf(body.workspace));
  const isChosen = Boolean(body.workspace) && body.workspaceIsDefault !== true;
  const isKnown = projects.projects.some((project) => path.resolve(project.path) === folder);
  // Services and an installed application are started in such a folder, and all of it would be versioned and indexed.
  const isTooWide = folder === path.parse(folder).root || folder === path.resolve(userHome());
  if (isChosen || isKnown || !isTooWide) return folder;
  const active = projects.getActive();
  if (!active) throw new ControlRefusal(400, "INVALID_WORKDIR");
  return path.resolve(active.path);
}

function workspaceOf(context: ControlContext, body: LooseRecord): ProjectRecord {
  const folder = workspaceFolderOf(context, body);
  const { projects } = context;
  return projects.projects.find((project) => path.resolve(project.path) === folder) ?? projects.add(folder);
}
