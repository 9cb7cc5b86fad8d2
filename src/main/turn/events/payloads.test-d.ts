import type { RuntimeDraft } from "../../runtime/index.ts";
import type { EventBus, TurnCore } from "../model/index.ts";

/* Never run: the type check fails as soon as one of these mistakes compiles. */

export function mistakesInEvents(core: TurnCore, bus: EventBus): RuntimeDraft {
  core._emit("s", "assistant.delta", { text: "a" });
  // @ts-expect-error A misspelt field.
  core._emit("s", "assistant.delta", { txet: 42 });
  // @ts-expect-error The payload of another type.
  bus.emit("s", { type: "tool.done", payload: { text: "a" } });
  // @ts-expect-error A misspelt field of a turn's end.
  void core._finalize("s", "turn.failed", { erorCode: "X" });
  // @ts-expect-error A misspelt field of a notice.
  core._emitEngineNotice("s", { code: "x", detial: "a" });
  // @ts-expect-error A misspelt field of a draft.
  return { type: "assistant.delta", source: "opencode", payload: { txet: "a" } };
}
