/*
 * Orders a video from MiniMax in three stages: the task is created, asked about until it succeeds,
 * and its file id is then exchanged for a download link. Each address goes through the group
 * helper, and each answer through the same check, so an error reported in the body stops any
 * stage.
 */
import { inLanguage, jsonPost, setting, textAt, textsAt } from "../../base/index.ts";
import { checkBaseResp, inMinimaxGroup, minimaxAccount } from "../accounts.ts";
import { sendableMedia } from "../local-media.ts";
import { type ProviderAdapter, positiveOr, unusableAnswer } from "../provider.ts";
import { askAboutTask, awaitTask, type TaskStatuses, taskIdOf, timedOut } from "../tasks.ts";

/**
 * The interval of 10 seconds replaces the usual 5 for videos.
 */
const statuses: TaskStatuses = {
  statusAt: ["status"],
  letters: "lower",
  succeeded: ["success"],
  failed: ["fail", "failed"],
  intervalMs: 10_000,
};

export const minimax: ProviderAdapter = {
  id: "minimax",
  isConfigured: minimaxAccount.isConfigured,
  async generate(request, context) {
    const { key, base } = minimaxAccount.open(context);
    const at = (path: string) => inMinimaxGroup(context, `${base}/v1/${path}`);
    const check = (answer: unknown) =>
      checkBaseResp(answer, inLanguage(context, "MiniMax call failed.", "MiniMax 调用失败。"));
    // Only the first two pictures are used, as first and last frame.
    const [first, last] = await sendableMedia(request.media);
    const body = {
      model: request.model || setting(context.env, "MINIMAX_VIDEO_MODEL") || "MiniMax-Hailuo-2.3",
      prompt: request.prompt,
      duration: positiveOr(request.duration, 6),
      resolution: request.resolution || "1080P",
      first_frame_image: first?.url,
      last_frame_image: last?.url,
    };
    context.logProgress("Submitting MiniMax video task...", "正在提交 MiniMax 视频任务...");
    const created = check(await context.placeOrder(jsonPost(at("video_generation"), key, body)));
    const id = taskIdOf(created, ["task_id"], context, [
      "MiniMax did not return a task_id.",
      "MiniMax 未返回 task_id。",
    ]);
    // `check` travels with the task, so it runs on each answer while waiting and again on the file
    // answer below.
    const task = {
      id,
      key,
      statuses,
      check,
      url: at(`query/video_generation?task_id=${encodeURIComponent(id)}`),
    };
    const fileId = textAt(await awaitTask(task, request, context), "file_id");
    // A success without a file id is reported like a timeout, with the task id in the message.
    if (!fileId) throw timedOut(id, context);

    // The spread keeps id, key and check and changes only the address. This is a single question
    // with the usual patience for outages, and no status is read from it.
    const file = await askAboutTask(
      { ...task, url: at(`files/retrieve?file_id=${encodeURIComponent(fileId)}`) },
      context,
    );
    const urls = textsAt(file, "file.download_url");
    if (urls.length) return { taskId: id, urls };
    throw unusableAnswer(
      context,
      file,
      "Video task finished but no download URL was returned.",
      "视频任务完成，但没有找到下载地址。",
    );
  },
};
