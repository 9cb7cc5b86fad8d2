import { readToolInput } from "../../../shared/turn/index.ts";
import {
  formatWorkProgressDetail,
  inferWorkProgressFromCommand,
  latestWorkProgress,
} from "../../tools/index.ts";
import { draft } from "./reduction.ts";
import type { OpencodeRuntimeState, RuntimeDraft } from "./types.ts";
import { firstText, recordOf } from "./values.ts";

/** The progress that a running tool prints (a download's percentage, for instance), when it is new. */
export function progressFromOutput(
  callId: string,
  output: string,
  state: OpencodeRuntimeState,
): RuntimeDraft[] {
  return output ? progressNotice(callId, latestWorkProgress(output), state) : [];
}

/** For a shell command that will download or upload: it has started, though it has printed nothing yet. */
export function progressFromInput(
  callId: string,
  input: unknown,
  state: OpencodeRuntimeState,
): RuntimeDraft[] {
  const command = readToolInput(input, "command");
  return command ? progressNotice(callId, inferWorkProgressFromCommand(command), state) : [];
}

function progressNotice(callId: string, found: unknown, state: OpencodeRuntimeState): RuntimeDraft[] {
  if (!found) return [];
  const progress = recordOf(found);
  const detail = formatWorkProgressDetail(progress);
  if (!detail) return [];

  const { source, phase, label, domain } = progress;
  const named = [source, phase, label].map((name) => firstText(name).trim()).find(Boolean) ?? "tool";
  const key = `progress:${callId}:${named}`;
  if (state.toolProgressNotices.get(key) === detail) return [];
  state.toolProgressNotices.set(key, detail);
  return [
    draft("engine.notice", {
      notice: {
        code: "workProgress",
        level: "progress",
        panel: true,
        done: false,
        replace: true,
        replacesCode: key,
        detail,
        progress: { ...progress, domain: firstText(domain, source, label) || "tool" },
      },
    }),
  ];
}
