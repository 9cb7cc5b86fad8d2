/*
 * Orders a video from Zhipu and waits for its task. Only the first picture of the request is used,
 * as base64, and the result is looked up under another path than the one that takes the order.
 */
import { jsonPost, setting, textsAt } from "../../base/index.ts";
import { zhipuAccount } from "../accounts.ts";
import { sendableMedia } from "../local-media.ts";
import { isGiven, type ProviderAdapter, positiveOr } from "../provider.ts";
import { awaitTask, requireUrls, type TaskStatuses, taskIdOf } from "../tasks.ts";

/**
 * No place for a reason is listed, so a failed task is reported by its status alone.
 */
const statuses: TaskStatuses = {
  statusAt: ["task_status"],
  letters: "upper",
  succeeded: ["SUCCESS"],
  failed: ["FAIL", "FAILED"],
};

export const zhipu: ProviderAdapter = {
  id: "zhipu",
  isConfigured: zhipuAccount.isConfigured,
  async generate(request, context) {
    const { key, base } = zhipuAccount.open(context);
    const [first] = await sendableMedia(request.media, "base64");
    // Undefined members vanish when the body is written as JSON, which leaves those choices to the
    // service. An `fps` of "24" is sent as 24, while 0 or "fast" is left out.
    const body = {
      model: request.model || setting(context.env, "ZHIPU_VIDEO_MODEL") || "cogvideox-3",
      prompt: request.prompt,
      image_url: first?.url,
      quality: request.quality || undefined,
      size: request.size || request.resolution || undefined,
      duration: positiveOr(request.duration, 5),
      fps: Number(request.fps) || undefined,
      with_audio: isGiven(request.with_audio) ? request.with_audio === true : undefined,
    };
    context.logProgress("Submitting Zhipu CogVideoX video task...", "正在提交智谱 CogVideoX 视频任务...");
    const created = await context.placeOrder(jsonPost(`${base}/videos/generations`, key, body));
    const id = taskIdOf(created, ["id"], context, ["Zhipu did not return a task id.", "智谱未返回任务 id。"]);
    const task = { id, key, statuses, url: `${base}/async-result/${encodeURIComponent(id)}` };
    const answer = await awaitTask(task, request, context);
    return { taskId: id, urls: requireUrls(textsAt(answer, "video_result.*.url"), answer, context) };
  },
};
