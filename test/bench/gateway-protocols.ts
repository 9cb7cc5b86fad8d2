/*
 * Turns the pieces of an answer into the HTTP response of one of two chat protocols, streamed or
 * whole. The four writers share one interface: the caller gives text, thinking and tool calls in
 * their order and then calls `end` once, which closes the response. Streamed writers send each
 * piece at once through `writeEvent`, while the whole ones collect everything and send it with
 * `writeJson` at the end.
 */
import type { ServerResponse } from "node:http";

/** Writes one answer in the form of a protocol. Nothing is sent before the first call. */
export interface AnswerWriter {
  text(piece: string): void;
  thinking(text: string): void;
  tool(name: string, input: unknown): void;
  /** Only a streamed chat reports `promptTokens`. */
  end(promptTokens?: number): void;
}

function writeEvent(response: ServerResponse, data: unknown, name?: string): void {
  // The headers go out with the first event, so until then the caller can still answer with
  // another status.
  if (!response.headersSent) response.writeHead(200, { "content-type": "text/event-stream" });
  response.write(
    `${name ? `event: ${name}\n` : ""}data: ${typeof data === "string" ? data : JSON.stringify(data)}\n\n`,
  );
}

/**
 * Entries in `headers` come last and can replace the content type.
 */
export function writeJson(response: ServerResponse, status: number, body: object, headers = {}): void {
  response.writeHead(status, { "content-type": "application/json", ...headers });
  response.end(JSON.stringify(body));
}

/** About as many as a tokenizer makes of it: the application judges an answer by them, too. */
const tokensIn = (said: string): number =>
  Math.ceil([...said].reduce((sum, letter) => sum + (letter > "\u2e80" ? 1 : 0.25), 0));

/**
 * The protocol wants the arguments as a JSON string, not as an object. The index keeps the ids of
 * calls made in the same millisecond apart.
 */
const functionCall = (name: string, input: unknown, index: number) => ({
  index,
  id: `call_${Date.now()}_${index}`,
  type: "function",
  function: { name, arguments: JSON.stringify(input) },
});

/** OpenAI-compatible chat completions, streamed. */
export function streamedChat(response: ServerResponse, model: string): AnswerWriter {
  const head = {
    id: "chatcmpl-1",
    object: "chat.completion.chunk",
    created: Math.floor(Date.now() / 1000),
    model,
  };
  const chunk = (delta: object, finish: string | null = null) =>
    writeEvent(response, { ...head, choices: [{ index: 0, delta, finish_reason: finish }] });
  let toolCalls = 0;
  let said = "";
  // Collects all that is sent, arguments of tools included, so that `end` can count the tokens.
  const say = (piece: string, delta: object) => {
    said += piece;
    chunk(delta);
  };
  return {
    text: (content) => say(content, { role: "assistant", content }),
    thinking: (text) => say(text, { reasoning_content: text }),
    tool: (name, input) =>
      say(JSON.stringify(input), { tool_calls: [functionCall(name, input, toolCalls++)] }),
    end(promptTokens = 100) {
      chunk({}, toolCalls ? "tool_calls" : "stop");
      // "Hello你好" has five letters at a quarter and two at one, 3.25 in all, and counts as 4.
      const written = tokensIn(said);
      const usage = {
        prompt_tokens: promptTokens,
        completion_tokens: written,
        total_tokens: promptTokens + written,
      };
      // Usage comes in a chunk of its own without choices, after the one with the finish reason
      // and before the closing mark.
      writeEvent(response, { ...head, choices: [], usage });
      writeEvent(response, "[DONE]");
      response.end();
    },
  };
}

/** The same in one piece. */
export function wholeChat(response: ServerResponse, model: string): AnswerWriter {
  const message = { role: "assistant", content: "", reasoning_content: "", tool_calls: [] as object[] };
  return {
    text(piece) {
      message.content += piece;
    },
    thinking(text) {
      message.reasoning_content += text;
    },
    // The length before the push is the index of the new call: 0, then 1.
    tool: (name, input) => message.tool_calls.push(functionCall(name, input, message.tool_calls.length)),
    end() {
      const choice = { index: 0, message, finish_reason: message.tool_calls.length ? "tool_calls" : "stop" };
      writeJson(response, 200, { id: "chatcmpl-1", object: "chat.completion", model, choices: [choice] });
    },
  };
}

const emptyMessage = (model: string) => ({
  id: "msg_1",
  type: "message",
  role: "assistant",
  model,
  content: [],
  usage: { input_tokens: 100, output_tokens: 0 },
});

/** Anthropic-compatible messages, streamed. */
export function streamedMessages(response: ServerResponse, model: string): AnswerWriter {
  // Raised before each use, so the first block gets 0.
  let index = -1;
  let openType = "";
  let calledTool = false;
  let said = "";
  function event(type: string, fields: object = {}): void {
    // The start message must precede every other event. Unsent headers show that nothing has gone
    // out yet, so even an answer without pieces begins properly.
    if (!response.headersSent)
      writeEvent(response, { type: "message_start", message: emptyMessage(model) }, "message_start");
    writeEvent(response, { type, ...fields }, type);
  }
  function add(block: { type: string; [field: string]: unknown }, delta: object): void {
    // Pieces of one kind in a row go into the same block, but each tool call gets its own: two
    // texts and two calls use the indexes 0, 0, 1 and 2.
    if (block.type !== openType || block.type === "tool_use") {
      // Closes the old block while `index` is still its own; the next line raises it.
      if (openType) event("content_block_stop", { index });
      event("content_block_start", { index: ++index, content_block: block });
      openType = block.type;
    }
    // Leaves out the first value, the delta's `type`, so only what was said is counted. Each delta
    // must therefore name its `type` first.
    said += Object.values(delta).slice(1).join("");
    event("content_block_delta", { index, delta });
  }
  return {
    text: (text) => add({ type: "text", text: "" }, { type: "text_delta", text }),
    thinking: (thinking) => add({ type: "thinking", thinking: "" }, { type: "thinking_delta", thinking }),
    tool(name, input) {
      calledTool = true;
      // `index + 1` is the index that `add` is about to give this block. The input starts empty
      // here and follows in the delta.
      const block = { type: "tool_use", id: `toolu_${Date.now()}_${index + 1}`, name, input: {} };
      add(block, { type: "input_json_delta", partial_json: JSON.stringify(input) });
    },
    end() {
      // Without any piece there is no open block to close.
      if (openType) event("content_block_stop", { index });
      const delta = { stop_reason: calledTool ? "tool_use" : "end_turn", stop_sequence: null };
      event("message_delta", { delta, usage: { output_tokens: tokensIn(said) } });
      event("message_stop");
      response.end();
    },
  };
}

/** The same in one piece. */
export function wholeMessages(response: ServerResponse, model: string): AnswerWriter {
  const content: object[] = [];
  return {
    text: (text) => content.push({ type: "text", text }),
    thinking: (thinking) => content.push({ type: "thinking", thinking }),
    // The id takes the block's place in `content`: one text and then two calls give `toolu_1` and
    // `toolu_2`.
    tool: (name, input) => content.push({ type: "tool_use", id: `toolu_${content.length}`, name, input }),
    end: () => writeJson(response, 200, { ...emptyMessage(model), content, stop_reason: "end_turn" }),
  };
}
