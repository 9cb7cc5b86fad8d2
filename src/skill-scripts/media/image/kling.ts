/*
 * Orders pictures at Kling. The first answer is not read for pictures here: it goes to
 * awaitKlingTask together with the address of the order, and the result comes from there.
 */
import { jsonPost, setting } from "../../base/index.ts";
import { klingAccount } from "../accounts.ts";
import { sendable } from "../local-media.ts";
import { type ProviderAdapter, positiveOr } from "../provider.ts";
import { awaitKlingTask } from "../tasks.ts";

export const kling: ProviderAdapter = {
  id: "kling",
  isConfigured: klingAccount.isConfigured,
  async generate(request, context) {
    const { key, base } = klingAccount.open(context);
    // A local image becomes plain base64 while the body is built, before the order is placed, so
    // an unreadable file costs nothing.
    const body = {
      model_name: request.model || setting(context.env, "KLING_IMAGE_MODEL") || "kling-v1-5",
      prompt: request.prompt,
      negative_prompt: request.negative_prompt || undefined,
      aspect_ratio: request.aspect_ratio || request.ratio || "16:9",
      n: positiveOr(request.n, 1),
      image: await sendable(request.image || undefined, "base64"),
    };
    const url = `${base}/v1/images/generations`;
    context.logProgress("Submitting Kling image task...", "正在提交可灵图片任务...");
    const created = await context.placeOrder(jsonPost(url, key, body));
    return awaitKlingTask({ url, key, created }, request, context);
  },
};
