/*
 * Orders pictures at Volcengine in one call and reads addresses and inline pictures from the same
 * data list. An answer with neither ends as an error.
 */
import { jsonPost, setting, textAt, textsAt, valuesAt } from "../../base/index.ts";
import { volcengineAccount } from "../accounts.ts";
import { sendable } from "../local-media.ts";
import { inlinePngs, numberIfGiven, type ProviderAdapter, positiveOr, unusableAnswer } from "../provider.ts";

export const volcengine: ProviderAdapter = {
  id: "volcengine",
  isConfigured: volcengineAccount.isConfigured,
  async generate(request, context) {
    const { key, base } = volcengineAccount.open(context);
    // A local image becomes a data URL here, before the order is placed, so an unreadable file
    // costs nothing.
    const body = {
      model: request.model || setting(context.env, "VOLCENGINE_IMAGE_MODEL") || "doubao-seedream-4-0-250828",
      prompt: request.prompt,
      size: request.size || "2K",
      response_format: "url",
      watermark: request.watermark === true,
      seed: numberIfGiven(request.seed),
      image: await sendable(request.image || undefined),
    };
    context.logProgress(
      "Calling Volcengine Seedream for image generation...",
      "正在调用火山方舟 Seedream 生成图片...",
    );
    const order = jsonPost(`${base}/images/generations`, key, body, positiveOr(request.timeout_ms, 120_000));
    const answer = await context.placeOrder(order);
    const urls = textsAt(answer, "data.*.url");
    // An entry with both url and b64_json is one picture in two forms. Only entries without an
    // address count as inline, or that picture would be saved twice.
    const withoutUrl = valuesAt(answer, "data.*").filter((entry) => !textAt(entry, "url"));
    const buffers = inlinePngs(textsAt(withoutUrl, "*.b64_json"));
    if (urls.length || buffers.length) return { urls, buffers };
    throw unusableAnswer(
      context,
      answer,
      "Volcengine image task finished but no image was returned.",
      "火山方舟图片任务完成，但没有找到图片。",
    );
  },
};
