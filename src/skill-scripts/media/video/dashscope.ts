/*
 * Orders a video from DashScope and waits for it. Local media is made sendable before the body is
 * built, the order is placed as an asynchronous task, and its id leads to the address that is
 * asked until the task ends. The finished answer is then searched for video links in several
 * shapes.
 */
import { fieldsOf } from "../../../shared/values/index.ts";
import { jsonPost, setting, textAt, textsAt, valuesAt } from "../../base/index.ts";
import { dashscopeAccount } from "../accounts.ts";
import { sendable, sendableMedia } from "../local-media.ts";
import { type ProviderAdapter, positiveOr } from "../provider.ts";
import { awaitTask, DASHSCOPE_STATUSES, DASHSCOPE_TASK_ID_AT, requireUrls, taskIdOf } from "../tasks.ts";

const URL_NAMES = ["video_url", "url", "result_url"];

export const dashscope: ProviderAdapter = {
  id: "dashscope",
  isConfigured: dashscopeAccount.isConfigured,
  async generate(request, context) {
    const { key, base } = dashscopeAccount.open(context);
    // Entries without a type are dropped before the default model is chosen, so a request with
    // only such entries is treated as text to video.
    const media = (await sendableMedia(request.media)).filter(({ type }) => type);
    const defaultModel = media.length ? "wan2.7-i2v-2026-04-25" : "wan2.7-t2v";
    const body = {
      model: request.model || setting(context.env, "DASHSCOPE_VIDEO_MODEL") || defaultModel,
      input: {
        prompt: request.prompt,
        negative_prompt: request.negative_prompt || undefined,
        media: media.length ? media : undefined,
        audio_url: await sendable(request.audio_url || undefined),
      },
      parameters: {
        resolution: request.resolution || "720P",
        ratio: request.ratio || "16:9",
        duration: positiveOr(request.duration, 5),
        prompt_extend: request.prompt_extend !== false,
        watermark: request.watermark === true,
      },
    };
    const url =
      setting(context.env, "DASHSCOPE_VIDEO_ENDPOINT") ||
      `${base}/services/aigc/video-generation/video-synthesis`;
    const order = jsonPost(url, key, body);
    // The header asks DashScope to answer with a task id at once instead of holding the request
    // open until the video is done.
    const created = await context.placeOrder({
      ...order,
      headers: { ...order.headers, "X-DashScope-Async": "enable" },
    });
    const id = taskIdOf(created, DASHSCOPE_TASK_ID_AT, context, [
      "DashScope did not return a task_id.",
      "百炼未返回 task_id。",
    ]);
    const statuses = { ...DASHSCOPE_STATUSES, isQuiet: true };
    // The task is asked about under the account's base address even when the order went to a
    // configured endpoint.
    const task = { id, key, url: `${base}/tasks/${encodeURIComponent(id)}`, statuses };
    const answer = await awaitTask(task, request, context);
    return { taskId: id, urls: requireUrls(collectVideoUrls(answer), answer, context) };
  },
};

function collectVideoUrls(answer: unknown): string[] {
  const output = fieldsOf(answer).output ?? answer;
  const items = [
    ...valuesAt(output, "results.*", "videos.*", "task_result.results.*"),
    ...valuesAt(answer, "data.*"),
  ];
  // Links named directly come first, then one from each item, by the first of `URL_NAMES` that it
  // has. An item without any gives an empty list, which `flatMap` drops. Duplicates may remain
  // here, and `requireUrls` removes them.
  return [
    ...URL_NAMES.flatMap((name) => textsAt(output, name, `task_result.${name}`)),
    ...items.flatMap((item) => textAt(item, ...URL_NAMES) || []),
  ];
}
