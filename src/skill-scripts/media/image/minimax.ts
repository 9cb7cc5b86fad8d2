/*
 * Orders pictures at MiniMax in one call, with no task to wait for. The answer passes
 * checkBaseResp first. Then addresses and inline pictures are both collected, and one of either
 * kind is enough for a result.
 */
import { inLanguage, jsonPost, setting, textsAt } from "../../base/index.ts";
import { checkBaseResp, inMinimaxGroup, minimaxAccount } from "../accounts.ts";
import { inlinePngs, type ProviderAdapter, positiveOr, unusableAnswer } from "../provider.ts";

export const minimax: ProviderAdapter = {
  id: "minimax",
  isConfigured: minimaxAccount.isConfigured,
  async generate(request, context) {
    const { key, base } = minimaxAccount.open(context);
    // Only an explicit false in prompt_extend turns the optimizer off; a missing field leaves it
    // on.
    const body = {
      model: request.model || setting(context.env, "MINIMAX_IMAGE_MODEL") || "image-01",
      prompt: request.prompt,
      aspect_ratio: request.aspect_ratio || request.ratio || "1:1",
      response_format: "url",
      n: positiveOr(request.n, 1),
      prompt_optimizer: request.prompt_extend !== false,
      subject_reference: request.subject_reference || undefined,
    };
    const url = inMinimaxGroup(context, `${base}/v1/image_generation`);
    context.logProgress("Calling MiniMax for image generation...", "正在调用 MiniMax 生成图片...");
    const answer = await context.placeOrder(
      jsonPost(url, key, body, positiveOr(request.timeout_ms, 120_000)),
    );
    // Has to run before the pictures are read, or a failure that the answer reports would be told
    // as a mere lack of pictures.
    checkBaseResp(answer, inLanguage(context, "MiniMax image generation failed.", "MiniMax 图片生成失败。"));
    const urls = textsAt(answer, "data.image_urls.*");
    const buffers = inlinePngs(textsAt(answer, "data.image_base64.*"));
    if (urls.length || buffers.length) return { urls, buffers };
    throw unusableAnswer(
      context,
      answer,
      "MiniMax image task finished but no image was returned.",
      "MiniMax 图片任务完成，但没有找到图片。",
    );
  },
};
