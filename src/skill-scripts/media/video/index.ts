/*
 * Sets up the video command with its six adapters. Every result is saved as "mp4", whatever its
 * link or the request says.
 */
import { mediaCommand } from "../media-command.ts";
import { dashscope } from "./dashscope.ts";
import { kling } from "./kling.ts";
import { minimax } from "./minimax.ts";
import { tovix } from "./tovix.ts";
import { volcengine } from "./volcengine.ts";
import { zhipu } from "./zhipu.ts";

export const generateVideo = mediaCommand({
  kind: "video",
  names: ["Video", "视频"],
  promptFields: ["prompt"],
  adapters: [dashscope, tovix, volcengine, kling, minimax, zhipu],
  extensionOf: () => "mp4",
});
