/*
 * Pins down how the queue shortens a batch: which deltas join, which states replace older ones,
 * and where the survivors stand. Small builders make the events and `batch` turns the result into
 * short marks, "+" for a delta and "=" for a snapshot. The last test uses one queue twice, to show
 * that taking a batch forgets all positions.
 */
import { describe, expect, it } from "vitest";
import { EventQueue } from "./event-queue.ts";
import type { EngineEvent } from "./types.ts";

/**
 * The defaults put all pieces into the same field of the same part, so they join unless a test
 * says otherwise.
 */
const delta = (text: string, partID = "p", field = "text"): EngineEvent => ({
  type: "message.part.delta",
  properties: { sessionID: "s", messageID: "m", partID, field, delta: text },
});
/**
 * A snapshot keeps its ids inside `part`, a delta beside its text; both must lead to the same part
 * for the dropping to work.
 */
const snapshot = (text: string, id = "p"): EngineEvent => ({
  type: "message.part.updated",
  properties: { part: { id, messageID: "m", sessionID: "s", text } },
});
const status = (type: string, sessionID = "s"): EngineEvent => ({
  type: "session.status",
  properties: { sessionID, status: { type } },
});
const idle: EngineEvent = { type: "session.idle", properties: { sessionID: "s" } };

/** One batch, each event as its text. */
function batch(...events: EngineEvent[]): string[] {
  const queue = new EventQueue();
  for (const event of events) queue.add("/folder", event);
  return queue.take().events.map(({ event: { type, properties } }) => {
    const { part, delta: text, status: state } = properties as Record<string, Record<string, string>>;
    // The order matters little to the events here, as each has just one of the three;
    // "session.idle" has none and shows its type.
    return part ? `=${part.text}` : state ? String(state.type) : text ? `+${text}` : type;
  });
}

describe("a batch of engine events", () => {
  // A replacement keeps the older one's place: "idle" stands before "+a" because "busy" did. In
  // the last row "12" takes the place of "1" and drops "0" and "2", which leaves three of six
  // events.
  it.each([
    ["joins pieces of one text", [delta("He"), delta("llo")], ["+Hello"]],
    ["keeps parts apart", [delta("a"), delta("b", "q"), delta("c")], ["+ac", "+b"]],
    ["keeps fields apart", [delta("a"), delta("b", "p", "thought")], ["+a", "+b"]],
    ["joins nothing across another event", [delta("a"), idle, delta("b")], ["+a", "session.idle", "+b"]],
    ["holds one status a session", [status("busy"), delta("a"), status("idle")], ["idle", "+a"]],
    ["keeps sessions apart", [status("busy"), status("idle", "other")], ["busy", "idle"]],
    [
      "drops the pieces that a newer snapshot holds, not those after it",
      [delta("0"), snapshot("1"), delta("2"), delta("x", "q"), snapshot("12"), delta("3")],
      ["=12", "+x", "+3"],
    ],
  ])("%s", (_, events, expected) => {
    expect(batch(...events)).toEqual(expected);
  });

  it("starts anew with each batch, and keeps folders apart", () => {
    const queue = new EventQueue();
    expect([queue.add("/a", status("busy")), queue.add("/b", status("busy"))]).toEqual([false, false]);
    expect(queue.add("/a", snapshot("1"))).toBe(false);
    queue.add("/a", delta("2"));
    // The second snapshot replaces the first and empties the place of delta "2". What remains is
    // two statuses and one snapshot, hence 3 events and 1 stale delta.
    expect(queue.add("/a", snapshot("12"))).toBe(true);
    expect(queue.take()).toMatchObject({ staleDeltas: 1, events: { length: 3 } });
    // False although "/a" had a status before: that one has left with the earlier batch and can't
    // be replaced.
    expect(queue.add("/a", status("idle"))).toBe(false);
    expect(queue.take()).toMatchObject({ staleDeltas: 0, events: { length: 1 } });
  });
});
