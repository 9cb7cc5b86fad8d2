/*
 * Orders a video from Kling, from pictures if the request has some and from text otherwise. The
 * waiting is left to the task helper shared with Kling's pictures.
 */
import { jsonPost, setting } from "../../base/index.ts";
import { klingAccount } from "../accounts.ts";
import { sendableMedia } from "../local-media.ts";
import { numberIfGiven, type ProviderAdapter } from "../provider.ts";
import { awaitKlingTask } from "../tasks.ts";

export const kling: ProviderAdapter = {
  id: "kling",
  isConfigured: klingAccount.isConfigured,
  async generate(request, context) {
    const { key, base } = klingAccount.open(context);
    // The first picture opens the clip and the second closes it; further ones are not sent. With a
    // first picture, no aspect ratio is sent.
    const [first, last] = await sendableMedia(request.media, "base64");
    const body = {
      model_name: request.model || setting(context.env, "KLING_VIDEO_MODEL") || "kling-v1-6",
      prompt: request.prompt,
      negative_prompt: request.negative_prompt || undefined,
      cfg_scale: numberIfGiven(request.cfg_scale) ?? 0.5,
      mode: request.mode || "std",
      duration: String(request.duration || 5),
      ...(first
        ? { image: first.url, image_tail: last?.url }
        : { aspect_ratio: request.aspect_ratio || request.ratio || "16:9" }),
    };
    // The same address serves for asking later, so the task must be looked up under the path it
    // was created with.
    const url = `${base}/v1/videos/${first ? "image2video" : "text2video"}`;
    context.logProgress("Submitting Kling video task...", "正在提交可灵视频任务...");
    const created = await context.placeOrder(jsonPost(url, key, body));
    return awaitKlingTask({ url, key, created }, request, context);
  },
};
