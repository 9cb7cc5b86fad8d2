/*
 * Sets up the speech command with two adapters and takes the file extension from the requested
 * format, not from the link.
 */
import { mediaCommand } from "../media-command.ts";
import { formatOf } from "./audio-answer.ts";
import { dashscope } from "./dashscope.ts";
import { tovix } from "./tovix.ts";

export const generateSpeech = mediaCommand({
  kind: "speech",
  names: ["Speech", "语音"],
  promptFields: ["text", "input"],
  adapters: [dashscope, tovix],
  extensionOf: (_url, request) => formatOf(request),
});
