/*
 * Orders pictures at the gateway and leaves the answer to readGatewayAnswer, which also gets the
 * address of the order. The endpoint is required before anything else, so a missing one ends the
 * run without an order.
 */
import { jsonPost, setting } from "../../base/index.ts";
import { gatewayKey, hasGateway, readGatewayAnswer, requireGatewayEndpoint } from "../gateway.ts";
import { numberIfGiven, type ProviderAdapter, positiveOr } from "../provider.ts";

export const tovix: ProviderAdapter = {
  id: "tovix",
  isConfigured: hasGateway,
  async generate(request, context) {
    const { env } = context;
    const url = requireGatewayEndpoint(context);
    // Steps and seed go through numberIfGiven, not through a fallback with ||, because zero is a
    // valid value: steps 0 arrives as 0.
    const body = {
      prompt: request.prompt,
      size: request.size || "2048*2048",
      negative_prompt: request.negative_prompt || "",
      n: positiveOr(request.n, 1),
      model:
        request.model || setting(env, "TOVIX_MEDIA_IMAGE_MODEL", "TOVIX_GPU_IMAGE_MODEL") || "flux-kontext",
      prompt_extend: request.prompt_extend !== false,
      watermark: request.watermark === true,
      steps: numberIfGiven(request.steps),
      seed: numberIfGiven(request.seed),
    };
    context.logProgress(
      "Submitting Tovix GPU image generation task...",
      "正在提交 Tovix GPU 图片生成任务...",
    );
    const order = jsonPost(url, gatewayKey(env), body, positiveOr(request.timeout_ms, 300_000));
    return readGatewayAnswer(await context.placeOrder(order), url, context);
  },
};
