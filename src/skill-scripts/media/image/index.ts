/*
 * Binds the picture providers to the shared media command and tells it which ending their files
 * get.
 */
import { mediaCommand } from "../media-command.ts";
import { dashscope } from "./dashscope.ts";
import { kling } from "./kling.ts";
import { minimax } from "./minimax.ts";
import { tovix } from "./tovix.ts";
import { volcengine } from "./volcengine.ts";
import { zhipu } from "./zhipu.ts";

export const generateImage = mediaCommand({
  kind: "image",
  names: ["Image", "图片"],
  promptFields: ["prompt"],
  adapters: [dashscope, tovix, volcengine, kling, minimax, zhipu],
  // The query is cut off first, so a.JPEG?x=1 gives jpg. An address without a known ending gives
  // png.
  extensionOf(url) {
    const [address = ""] = url.toLowerCase().split("?");
    return /\.(png|jpe?g|webp|bmp)$/.exec(address)?.[1]?.replace("jpeg", "jpg") ?? "png";
  },
});
