import type { ModelSelection } from "../../../shared/channels/index.ts";
import { fieldsOf, type LooseRecord } from "../../../shared/values/index.ts";
import { OWNER_ONLY, recordDocument } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";

const file = () => userDataPath("model-selection.json");
const document = recordDocument(file, { mode: OWNER_ONLY, backup: "same" });

/**
 * Throws while the system refuses the file: to take it for empty would send a conversation to a model that its user
 * ruled out. One that is damaged beyond its backup holds no selection any more, and the user is told so.
 */
function readStore(): { schemaVersion: 1; defaultSelection: unknown; sessions: LooseRecord } {
  const read = document.read();
  if (read.state === "unreadable") throw new Error(`${file()}: ${read.reason}`);
  if (read.state !== "ok") return { schemaVersion: 1, defaultSelection: null, sessions: {} };
  const { schemaVersion, defaultSelection = null, sessions } = read.value;
  // The earlier form is one selection for all conversations.
  if (schemaVersion !== 1) return { schemaVersion: 1, defaultSelection: read.value, sessions: {} };
  return { schemaVersion, defaultSelection, sessions: fieldsOf(sessions) };
}

export function readStoredSelection(sessionId: string): unknown {
  const { sessions, defaultSelection } = readStore();
  return (Object.hasOwn(sessions, sessionId) ? sessions[sessionId] : null) ?? defaultSelection;
}

/** Without a conversation it becomes the selection of all that have none. */
export function writeStoredSelection(selection: ModelSelection, sessionId: string): void {
  const store = readStore();
  document.write(
    sessionId
      ? { ...store, sessions: { ...store.sessions, [sessionId]: selection } }
      : { ...store, defaultSelection: selection },
  );
}
