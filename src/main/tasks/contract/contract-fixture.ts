import type { ConversationMessage, TaskContract } from "../../../shared/records/index.ts";
import { mergeTaskIntelligenceRegistry } from "../classify/registry.ts";
import { buildTaskContract, type TaskQuestion } from "./build-contract.ts";
import { archivedTaskContract } from "./short-forms.ts";

const BUILT_IN = mergeTaskIntelligenceRegistry();

export function contractOf(
  text: string,
  more: Partial<TaskQuestion> = {},
  remoteBlock?: object,
): TaskContract {
  const question = { text, files: [], projectPath: "", messages: [], previousIntentContract: null, ...more };
  return buildTaskContract(question, remoteBlock ? mergeTaskIntelligenceRegistry(remoteBlock) : BUILT_IN);
}

/** The stored answer of a turn that ran under this contract. */
export function answerUnder(contract: TaskContract): ConversationMessage {
  return {
    role: "assistant",
    meta: { taskContract: contract.active ? archivedTaskContract(contract) : null },
  };
}

/** The contract of the last of these messages, each of which was answered. */
export function contractAfter(first: string, ...later: string[]): TaskContract {
  return later.reduce(
    (before, text) => contractOf(text, { messages: [answerUnder(before)] }),
    contractOf(first),
  );
}
