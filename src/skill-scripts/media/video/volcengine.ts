/*
 * Orders a video from Volcengine and waits for its task. The prompt, with the settings written
 * behind it, and the pictures form one content list. The created task is asked about under the
 * address it was posted to, with its id added.
 */
import { jsonPost, setting, textsAt } from "../../base/index.ts";
import { volcengineAccount } from "../accounts.ts";
import { sendableMedia } from "../local-media.ts";
import { isGiven, type MediaRequest, type ProviderAdapter, positiveOr } from "../provider.ts";
import { awaitTask, requireUrls, type TaskStatuses, taskIdOf } from "../tasks.ts";

const statuses: TaskStatuses = {
  statusAt: ["status"],
  letters: "lower",
  succeeded: ["succeeded", "success"],
  failed: ["failed", "cancelled", "canceled"],
  reasonAt: ["error.message", "message"],
};

export const volcengine: ProviderAdapter = {
  id: "volcengine",
  isConfigured: volcengineAccount.isConfigured,
  async generate(request, context) {
    const { key, base } = volcengineAccount.open(context);
    const media = await sendableMedia(request.media);
    // With media the default name ends in "i2v-250428", without it in "t2v-250428". A model from
    // the request or the environment is used as it stands.
    const defaultModel = `doubao-seedance-1-0-lite-${media.length ? "i2v" : "t2v"}-250428`;
    const body = {
      model: request.model || setting(context.env, "VOLCENGINE_VIDEO_MODEL") || defaultModel,
      content: [
        { type: "text", text: buildText(request) },
        ...media.map(({ url, role }) => ({ type: "image_url", image_url: { url }, role: role || undefined })),
      ],
    };
    const url = `${base}/contents/generations/tasks`;
    context.logProgress(
      "Submitting Volcengine Seedance video task...",
      "正在提交火山方舟 Seedance 视频任务...",
    );
    // This timeout covers only placing the order. The wait for the video is bounded separately by
    // `timeout_ms`.
    const created = await context.placeOrder(
      jsonPost(url, key, body, positiveOr(request.submit_timeout_ms, 180_000)),
    );
    const id = taskIdOf(created, ["id", "data.id"], context, [
      "Volcengine did not return a task id.",
      "火山方舟未返回任务 id。",
    ]);
    const answer = await awaitTask(
      { id, key, statuses, url: `${url}/${encodeURIComponent(id)}` },
      request,
      context,
    );
    // Both paths may hold a link, and just the first one found is kept.
    const urls = textsAt(answer, "content.video_url", "content.url").slice(0, 1);
    return { taskId: id, urls: requireUrls(urls, answer, context) };
  },
};

/** This service reads its settings from flags at the end of the prompt. */
function buildText({
  prompt,
  resolution,
  duration,
  ratio,
  camerafixed,
  seed,
  watermark,
}: MediaRequest): string {
  // The prompt "a cat" with resolution "1080P" and ratio "16:9" becomes "a cat --resolution 1080p
  // --duration 5 --ratio 16:9". Parts that are false or empty are filtered out, but a given seed
  // of 0 stays, because "--seed 0" is a text that is not empty.
  return [
    prompt,
    `--resolution ${String(resolution || "720p").toLowerCase()}`,
    `--duration ${positiveOr(duration, 5)}`,
    ratio && `--ratio ${ratio}`,
    isGiven(camerafixed) && `--camerafixed ${Boolean(camerafixed)}`,
    isGiven(seed) && `--seed ${Number(seed)}`,
    watermark === true && "--watermark true",
  ]
    .filter(Boolean)
    .join(" ");
}
