import { readToolInput } from "../../../shared/turn/index.ts";
import { firstText } from "../../../shared/values/index.ts";
import {
  formatWorkProgressDetail,
  inferWorkProgressFromCommand,
  latestWorkProgress,
  type WorkProgress,
} from "../../tools/index.ts";
import { draft } from "./reduction.ts";
import type { OpencodeRuntimeState, RuntimeDraft } from "./types.ts";

interface PrintingCall {
  readonly id: string;
  readonly name: string;
}

/**
 * The progress that a tool prints (a download's percentage, for instance), when it is new. Only a shell command has a
 * transfer's meter: in a mail or a search result the same signs are somebody's words.
 */
export function progressFromOutput(
  { id, name }: PrintingCall,
  output: string,
  state: OpencodeRuntimeState,
): RuntimeDraft[] {
  const progress = output ? latestWorkProgress(output, { infers: name === "bash" }) : null;
  return progressNotice(id, progress, state);
}

/** The last word of a call that was seen at work. What the output of any other looks like is no progress any more. */
export function progressAtEnd(
  call: PrintingCall,
  output: string,
  state: OpencodeRuntimeState,
): RuntimeDraft[] {
  const wasTold = [...state.toolProgressNotices.keys()].some((key) => key.startsWith(`progress:${call.id}:`));
  return wasTold ? progressFromOutput(call, output, state) : [];
}

/** A running tool repeats its whole output at every change; what stands further up was read when it was new. */
const RUNNING_TAIL_CHARS = 8_000;

export function progressFromRunningOutput(
  call: PrintingCall,
  output: string,
  state: OpencodeRuntimeState,
): RuntimeDraft[] {
  if (output.length <= RUNNING_TAIL_CHARS) return progressFromOutput(call, output, state);
  const tail = output.slice(-RUNNING_TAIL_CHARS);
  const wholeLines = tail.slice(tail.search(/[\r\n]/) + 1);
  return progressFromOutput(call, wholeLines, state);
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

function progressNotice(
  callId: string,
  progress: WorkProgress | null,
  state: OpencodeRuntimeState,
): RuntimeDraft[] {
  if (!progress) return [];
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
