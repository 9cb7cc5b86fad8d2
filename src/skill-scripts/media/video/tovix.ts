/*
 * Orders a video from the Tovix gateway in one long request. Media is prepared first, the order
 * comes from a media contract or else from a plain post, and the gateway helper reads the answer.
 */
import { isLoopbackUrl } from "../../../shared/addresses/index.ts";
import { listOf } from "../../../shared/values/index.ts";
import { jsonPost, setting } from "../../base/index.ts";
import { gatewayKey, hasGateway, readGatewayAnswer, requireGatewayEndpoint } from "../gateway.ts";
import { sendableMedia } from "../local-media.ts";
import { buildMediaContractRequest } from "../media-contract.ts";
import { type ProviderAdapter, positiveOr } from "../provider.ts";

export const tovix: ProviderAdapter = {
  id: "tovix",
  isConfigured: hasGateway,
  async generate(request, context) {
    const { env } = context;
    const url = requireGatewayEndpoint(context);
    // A gateway on this machine gets the media as the request names it, while any other gets a
    // sendable form.
    const media = isLoopbackUrl(url) ? request.media : request.media && (await sendableMedia(request.media));
    context.logProgress(
      "Submitting Tovix GPU video generation task...",
      "正在提交 Tovix GPU 视频生成任务...",
    );
    const order =
      buildMediaContractRequest({
        env,
        modality: "video",
        provider: "tovix",
        input: { ...request, media },
      }) ??
      jsonPost(url, gatewayKey(env), {
        prompt: request.prompt,
        negative_prompt: request.negative_prompt || "",
        ratio: request.ratio || "16:9",
        resolution: request.resolution || "720P",
        duration: positiveOr(request.duration, 5),
        media: listOf(media),
        model: request.model || setting(env, "TOVIX_MEDIA_VIDEO_MODEL", "TOVIX_GPU_VIDEO_MODEL") || "wan2.2",
        prompt_extend: request.prompt_extend !== false,
        watermark: request.watermark === true,
      });
    // The timeout is set on either kind of order and is 15 minutes by default, because this
    // adapter does not poll for a task.
    const answer = await context.placeOrder({
      ...order,
      timeoutMs: positiveOr(request.timeout_ms, 900_000),
    });
    // The address of the order is passed on, since a contract may have replaced `url`.
    return readGatewayAnswer(answer, order.url, context);
  },
};
