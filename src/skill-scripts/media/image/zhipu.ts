/*
 * Orders pictures at Zhipu in one call. The addresses stand in the first answer, so there is no
 * task and no polling.
 */
import { jsonPost, setting, textsAt } from "../../base/index.ts";
import { zhipuAccount } from "../accounts.ts";
import { type ProviderAdapter, positiveOr, unusableAnswer } from "../provider.ts";

export const zhipu: ProviderAdapter = {
  id: "zhipu",
  isConfigured: zhipuAccount.isConfigured,
  async generate(request, context) {
    const { key, base } = zhipuAccount.open(context);
    // Nothing else of the request is sent: n, seed or image has no effect with this provider.
    const body = {
      model: request.model || setting(context.env, "ZHIPU_IMAGE_MODEL") || "cogview-4-250304",
      prompt: request.prompt,
      size: request.size || "1024x1024",
    };
    context.logProgress("Calling Zhipu CogView for image generation...", "正在调用智谱 CogView 生成图片...");
    const order = jsonPost(`${base}/images/generations`, key, body, positiveOr(request.timeout_ms, 120_000));
    const answer = await context.placeOrder(order);
    const urls = textsAt(answer, "data.*.url");
    // No task id is given back, so the command falls back to an empty one.
    if (urls.length) return { urls };
    throw unusableAnswer(
      context,
      answer,
      "Zhipu image task finished but no image URL was returned.",
      "智谱图片任务完成，但没有找到图片 URL。",
    );
  },
};
