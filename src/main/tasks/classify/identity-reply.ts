/**
 * Answers questions about the assistant's identity with a fixed text, without asking a model. A
 * trimmed message must be short and match one of the patterns as a whole.
 */
const MAX_QUESTION_CHARS = 100;

const SUBJECT = "(?:你|tovix)";
const POLITE_OPENING = "(?:请问(?:一下)?[，,]?\\s*)?";
const MODEL_NAME =
  "(?:claude(?:\\s*code)?|anthropic|kimi(?:\\s*k?\\d+(?:\\.\\d+)?)?|deepseek|qwen|通义|glm|gpt(?:-?\\d+)?)";

/**
 * Anchored at both ends, so a question followed by a request goes unanswered here. Without the
 * global flag, the shared expressions keep no position between tests.
 */
const IDENTITY_QUESTIONS = [
  `${POLITE_OPENING}${SUBJECT}(?:到底)?是谁[？?]?`,
  `${POLITE_OPENING}${SUBJECT}叫(?:什么|啥)(?:名字)?[？?]?`,
  "请?(?:介绍|说说)(?:一下)?(?:你自己|你|tovix)[。！!？?]?",
  `${SUBJECT}的?(?:底层)?模型(?:是|叫|用的是|是什么|是啥)[？?]?`,
  `${SUBJECT}使?用的?是?什么模型[？?]?`,
  `${SUBJECT}\\s*(?:是不是|是)\\s*${MODEL_NAME}\\s*[吗么]?[？?]?`,
].map((form) => new RegExp(`^${form}$`, "i"));

const IDENTITY_RESPONSE =
  "我是 Tovix Workbench 青岚助手，不以 Claude、Kimi 或其他底层模型名称对外自称。Tovix 会按当前设置接入模型/API 网关来完成任务；可在 设置 > 模型 查看当前会话的实际配置。";

/** The fixed answer to a message that only asks who the assistant is; "" for anything else. */
export function localIdentityAssistantResponse(text: string): string {
  const message = text.trim();
  const asks = message.length <= MAX_QUESTION_CHARS && IDENTITY_QUESTIONS.some((form) => form.test(message));
  return asks ? IDENTITY_RESPONSE : "";
}
