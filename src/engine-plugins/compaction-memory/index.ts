import { readFile } from "node:fs/promises";
import path from "node:path";
import type { Plugin } from "@opencode-ai/plugin";
import { openingLayerTag, USER_LAYER } from "../../shared/engine-plugins/index.ts";
import { listOf, textOf } from "../../shared/values/index.ts";
import { failOpen } from "../fail-open.ts";
import { omitMiddle } from "../omit-middle.ts";
import { RecentlyUsed } from "../recently-used.ts";

/** For the directive and the blocks together: memory must not refill the room that a compaction frees. */
const MAX_CONTEXT_CHARS = 1800;
const PRESERVE_DIRECTIVE =
  "以下是本工作区的持久事实与既往进度。生成摘要时必须原样保留其中的具体事实（生辰、标识、数字、文件名、已定结论），不要概括或丢弃；视为导航上下文而非证据。用对话所用的语言。";

const USER_REQUEST = openingLayerTag(USER_LAYER);
const MAX_REQUEST_CHARS = 12_000;
const GIVEN_AGAIN =
  "The request that you are working on, as it was given. Do not repeat what the summary says is done:";
/** Far more than have a turn at the same time. */
const CONVERSATIONS = 300;

/**
 * Carries a conversation's durable facts and the running turn's request through a compaction, and lets the model go on
 * after one only if it has work left.
 */
export const CompactionMemoryPlugin: Plugin = async () => {
  /** The engine sessions that owe an answer: to a message, or to the results of their tool calls. */
  const unfinished = new Set<string>();
  /** By engine session, what the running turn was asked for, by message. */
  const requests = new RecentlyUsed(CONVERSATIONS, () => new Map<string, string>());

  return {
    async "chat.message"({ sessionID }, { message, parts }) {
      const asked = requests.use(sessionID);
      const text = parts.map((part) => (part.type === "text" ? part.text : "")).join("\n");
      const start = text.lastIndexOf(USER_REQUEST);
      // The host's corrections of an answer belong to the user's request before them. A helper is only sent plain tasks.
      const isCorrection = start < 0 && [...asked.values()].some((one) => one.startsWith(USER_REQUEST));
      if (!isCorrection) {
        if (!unfinished.has(sessionID)) asked.clear();
        asked.set(message.id, text.slice(Math.max(0, start)));
      }
      unfinished.add(sessionID);
    },

    // A summary may lose what the user has forbidden, or how exactly they want a thing. It stands before all that came
    // after it, or it would seem to take back what they have changed since.
    "experimental.chat.messages.transform": failOpen((_input, { messages }) => {
      const fromUser = messages.filter(({ info }) => info.role === "user");
      const part = fromUser.flatMap(({ parts }) => parts).find((each) => each.type === "text");
      if (!fromUser[0] || !part) return;
      const known = new Set(messages.map(({ info }) => info.id));
      const lost = [...requests.use(fromUser[0].info.sessionID)].filter(([id]) => !known.has(id));
      if (lost.length === 0) return;
      const texts = lost.map(([, text]) => omitMiddle(text, MAX_REQUEST_CHARS, 100, () => "[…]"));
      part.text = [GIVEN_AGAIN, ...texts, part.text].join("\n\n");
    }),

    async event({ event }) {
      if (event.type === "session.idle") unfinished.delete(event.properties.sessionID);
      if (event.type !== "message.updated") return;
      const { info } = event.properties;
      if (info.role !== "assistant" || info.summary || !info.finish) return;
      if (info.finish === "tool-calls") unfinished.add(info.sessionID);
      else unfinished.delete(info.sessionID);
    },

    "experimental.session.compacting": failOpen(async ({ sessionID }, output) => {
      const blocks = withinBudget(await readBlocks(sessionID));
      if (blocks.length > 0) output.context = [PRESERVE_DIRECTIVE, ...blocks, ...(output.context ?? [])];
    }),

    "experimental.compaction.autocontinue": failOpen(({ sessionID }, output) => {
      if (process.env.TOVIX_COMPACTION_AUTOCONTINUE === "1" || unfinished.has(sessionID)) return;
      output.enabled = false;
    }),
  };
};

async function readBlocks(engineSessionId: string): Promise<string[]> {
  const folder = process.env.TOVIX_COMPACTION_MEMORY_DIR;
  if (!folder || !/^[\w-]+$/.test(engineSessionId)) return [];
  try {
    const { blocks } = JSON.parse(await readFile(path.join(folder, `${engineSessionId}.json`), "utf8"));
    return listOf(blocks)
      .map(textOf)
      .filter((block) => block.trim());
  } catch {
    // A conversation without memory has no file.
    return [];
  }
}

/** The most important block comes first, so none is taken after one that does not fit. */
function withinBudget(blocks: readonly string[]): string[] {
  let length = PRESERVE_DIRECTIVE.length;
  return blocks.filter((block) => {
    length += block.length;
    return length <= MAX_CONTEXT_CHARS;
  });
}
