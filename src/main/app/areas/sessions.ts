/*
 * Builds the session manager over the projects and the identity, loads it, and ties it to the
 * window's channels and to the life cycle. Deleting conversations goes through `leftovers`, which
 * clears what other modules keep about them: staged files, memory files, lessons, checkpoints.
 * Engine sessions are collected in `discarded` during the run and dealt with at stop. The sessions
 * are loaded before their database is taken from the stores.
 */
import path from "node:path";
import { assistantMembers } from "../../../shared/channels/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { publish } from "../../channels/index.ts";
import { deletedSessionsPath, fileStagingDir, forgetCopies, PROJECT_ROOT } from "../../config/index.ts";
import { clearSessionSummary, removeCompactionMemoryFiles } from "../../context/index.ts";
import { emptyStagingFolder, forgetSentCopies } from "../../files/index.ts";
import { resolveCharacterOwnerScope } from "../../identity/index.ts";
import { registerArtifactPath } from "../../media/index.ts";
import { forgetLessons } from "../../memory/index.ts";
import { DiscardedEngineSessions } from "../../runtime/index.ts";
import { deletedSessionIds, SessionManager } from "../../sessions/index.ts";
import { currentConversationSnapshot, WorldBookCheckpointRows } from "../../store/index.ts";
import { createTurnResultBuilder } from "../../turn/index.ts";
import type { Application } from "../application.ts";
import type { ProjectsArea } from "./projects.ts";
import type { ServiceArea } from "./service.ts";

export type SessionsArea = { readonly sessions: SessionManager };

export function wireSessions(app: Application & ProjectsArea & ServiceArea): SessionsArea {
  const { shell, lifeCycle, projects, identity } = app;
  // Both callbacks read `sessions`, which is declared further down. They work because they run
  // later; a call during construction would throw, since the constant has no value yet.
  const discarded: DiscardedEngineSessions = new DiscardedEngineSessions({
    exists: (id) => Boolean(sessions.findById(id)),
    // An engine session counts as bound while some owner could still resume it.
    isBound: (engineSessionId) => sessions.findAgentResumeOwner(engineSessionId) !== null,
  });
  const sessions = new SessionManager({
    projects,
    leftovers: {
      clearSessionSummary,
      forgetLessons,
      // Asks for the database on each call, because `sessions` does not exist yet while these
      // options are put together.
      deleteWorldBookCheckpointsForSession: (ownerScope, id): number =>
        new WorldBookCheckpointRows(sessions.stores().db).deleteForSession(ownerScope, id),
      discardEngineSessions(going) {
        // This notes the engine sessions; `discarded.end` in the stop step below finishes the
        // work.
        discarded.add(going);
        const ids = going.map(({ id }) => id);
        // Both calls forget their records and hand back the copies concerned, so the result must
        // be kept here: the staging folder is emptied from this list.
        const copies = [...forgetSentCopies(ids), ...forgetCopies((id) => ids.includes(id))];
        try {
          if (copies.length > 0) emptyStagingFolder(fileStagingDir(), sessions, copies);
        } catch (error) {
          // A failure is logged and not thrown, so the memory files below are still removed.
          getLogger("files").warn("attachments of deleted conversations stay: %s", errorMessage(error));
        }
        // One conversation can have several engine sessions, hence the flattening into one list.
        removeCompactionMemoryFiles(going.flatMap(({ engineSessionIds }) => engineSessionIds));
      },
    },
    resolveOwnerScope: () => resolveCharacterOwnerScope(identity),
    currentSnapshot: currentConversationSnapshot,
    turnResults: createTurnResultBuilder({ registerArtifactPath }),
  });
  sessions.load();
  const { db } = sessions.stores();
  const programs = path.join(PROJECT_ROOT, "dist", "main");
  db.checkpointInBackground(path.join(programs, "checkpoint-worker.js"));
  const removed = sessions.gcOrphanEngineSessions();
  if (removed > 0) getLogger("engine").info("cleaned %d orphan opencode session cache(s)", removed);
  sessions.setProgressNotifier((progress) =>
    publish(shell.channels, assistantMembers.onMigrationProgress, progress),
  );

  sessions.onTitled((titled) => publish(shell.channels, assistantMembers.onSessionTitled, titled));

  // Without a list of copies, unlike the call on deletion. The same sweep runs once after wiring
  // and again at stop.
  const emptyStaging = () => emptyStagingFolder(fileStagingDir(), sessions);
  lifeCycle.when("wired", "staged files", emptyStaging);
  lifeCycle.when("wired", "texts of deleted conversations", () => {
    const deleted = deletedSessionIds(deletedSessionsPath());
    // Being listed as deleted is not enough: with a and b listed and b still found in the index,
    // the copies of a are forgotten and those of b stay.
    forgetCopies((id) => deleted.has(id) && !sessions.findById(id));
  });
  lifeCycle.onStop("message database", () => sessions.close());
  lifeCycle.onStop("staged files", emptyStaging);
  lifeCycle.onStop("conversation index", () => sessions.saveImmediate());
  lifeCycle.onStop("discarded engine sessions", () => discarded.end(path.join(programs, "pack-database.js")));
  return { sessions };
}
