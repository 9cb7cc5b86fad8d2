/*
 * Orders pictures at DashScope and gives back the addresses from which the command downloads them.
 * The body goes out through placeOrder, and the run waits for a task only when the first answer
 * names one. Either way the last answer goes through imageUrlsOf, which looks in several places,
 * and then through requireUrls.
 */
import { fieldsOf } from "../../../shared/values/index.ts";
import { jsonPost, setting, textAt, textsAt, valuesAt } from "../../base/index.ts";
import { dashscopeAccount } from "../accounts.ts";
import { type ProviderAdapter, positiveOr } from "../provider.ts";
import { awaitTask, DASHSCOPE_STATUSES, DASHSCOPE_TASK_ID_AT, requireUrls } from "../tasks.ts";

export const dashscope: ProviderAdapter = {
  id: "dashscope",
  isConfigured: dashscopeAccount.isConfigured,
  async generate(request, context) {
    const { key, base } = dashscopeAccount.open(context);
    const body = {
      model: request.model || setting(context.env, "DASHSCOPE_IMAGE_MODEL") || "qwen-image-2.0-pro",
      input: { messages: [{ role: "user", content: [{ text: request.prompt }] }] },
      parameters: {
        negative_prompt: request.negative_prompt || " ",
        size: request.size || "2048*2048",
        n: positiveOr(request.n, 1),
        prompt_extend: request.prompt_extend !== false,
        watermark: request.watermark === true,
      },
    };
    // An endpoint from the settings replaces the whole address of the order. A task is still
    // polled under base.
    const url =
      setting(context.env, "DASHSCOPE_IMAGE_ENDPOINT") ||
      `${base}/services/aigc/multimodal-generation/generation`;
    context.logProgress("Submitting image generation task...", "正在提交图片生成任务...");
    // Some models answer with the picture and no task: giving up on them early would drop what is paid for.
    const created = await context.placeOrder(
      jsonPost(url, key, body, positiveOr(request.timeout_ms, 240_000)),
    );
    const id = textAt(created, ...DASHSCOPE_TASK_ID_AT);
    const task = { id, key, url: `${base}/tasks/${encodeURIComponent(id)}`, statuses: DASHSCOPE_STATUSES };
    const answer = id ? await awaitTask(task, request, context) : created;
    return { taskId: id, urls: requireUrls(imageUrlsOf(answer), answer, context) };
  },
};

/** Each family of models has its own place for them. */
function imageUrlsOf(answer: unknown): string[] {
  // Without an output field the answer itself is searched, so an address at the top is found as
  // well as one inside output.
  const output = fieldsOf(answer).output ?? answer;
  const choices = [...valuesAt(output, "choices.*"), ...valuesAt(answer, "choices.*")];
  const parts = choices.flatMap((choice) => valuesAt(choice, "message.content.*", "content.*"));
  const items = [
    ...valuesAt(output, "results.*", "task_result.results.*", "images.*", "task_result.images.*"),
    ...valuesAt(answer, "data.*"),
  ];
  // A part of a message may give two addresses, an item of a list at most one. An item without an
  // address gives an empty list, which flatMap drops.
  return [
    ...parts.flatMap((part) => textsAt(part, "image", "url")),
    ...items.flatMap((item) => textAt(item, "url", "image_url", "result_url") || []),
    ...textsAt(output, "url", "image_url"),
  ];
}
