/*
 * Checks to whom an event of the shared stream is delivered, and which session and message ids are
 * read from it. A table runs through the verdicts, each row changing a question that otherwise
 * matches folder and session. A second test covers the places where ids are found.
 */
import { describe, expect, it } from "vitest";
import { classifyOpencodeEventOwnership, extractEventRouting } from "./index.ts";

describe("whose an event is", () => {
  // `more` is spread last, so that a row can replace the folder or the session.
  const ask = (type: string, properties: object, more: object = {}) =>
    classifyOpencodeEventOwnership({
      directory: "/work",
      cwd: "/work",
      event: { type, properties },
      sessionID: "ses_mine",
      ownedMessages: new Set(["msg_mine"]),
      ...more,
    });

  // A row holds its title, event type, properties, changes to the question, and the expected
  // reason. Folders are compared by exact case: "/Work" isn't "/work".
  it.each([
    [
      "another folder's",
      "session.idle",
      { sessionID: "ses_mine" },
      { directory: "/Work" },
      "different_directory",
    ],
    ["another session's", "session.idle", { sessionID: "ses_other" }, {}, "different_session"],
    ["its own", "session.idle", { sessionId: "ses_mine" }, {}, "owned_session"],
    [
      "its own, before the view has a session",
      "session.idle",
      { sessionID: "ses_any" },
      { sessionID: "" },
      "owned_session",
    ],
    ["its own, by message", "message.part.delta", { messageID: "msg_mine" }, {}, "owned_message"],
    ["a stranger's, by message", "message.part.delta", { messageID: "msg_other" }, {}, "unowned_message"],
    ["a request of nobody", "permission.asked", { id: "per_1" }, {}, "missing_session_id"],
    ["an error of nobody", "session.error", { error: {} }, {}, "unowned_error_diagnostic"],
    ["the folder's", "vcs.branch.updated", {}, {}, "directory_event"],
    ["everybody's", "server.heartbeat", {}, { directory: "" }, "directory_event"],
    ["unknown", "sync", {}, {}, "missing_session_id"],
    ["nothing", "", {}, {}, "missing_event_type"],
  ])("%s", (_, type, properties, more, reason) => {
    // These three reasons deliver and the rest drop, so a row needn't name the action.
    const delivered = ["owned_session", "owned_message", "directory_event"].includes(reason);
    expect(ask(type, properties, more)).toMatchObject({ reason, action: delivered ? "deliver" : "drop" });
  });

  it("learns the session's messages from the events that name both", () => {
    const info = { id: "msg_1", sessionID: "ses_mine" };
    // An event with both ids is delivered by its session, and its message is handed back to be
    // remembered.
    expect(ask("message.updated", { info })).toMatchObject({ mid: "msg_1", rememberMessage: "msg_1" });
    // In a session event `info.id` names the session, not a message.
    expect(extractEventRouting({ type: "session.updated", properties: { info: { id: "ses_1" } } })).toEqual({
      sid: "ses_1",
      mid: null,
    });
    // For a part event `info.id` isn't taken as the message, although the type also starts with
    // "message.".
    expect(
      extractEventRouting({ type: "message.part.updated", properties: { info: { id: "x" } } }).mid,
    ).toBeNull();
    expect(extractEventRouting(null)).toEqual({ sid: null, mid: null });
  });
});
