/** Stands in place of an answer when nobody can tell whether the engine ran the turn. */
export const DISPATCH_OUTCOME_UNKNOWN_ASSISTANT =
  "本次回复的持久化结果无法确认（可能已完成，也可能未送达）。为避免重复执行，系统不会自动重试，请核对后手动重发。";

/** Stands in place of an answer when the turn never reached the engine. */
export const DISPATCH_BLOCKED_ASSISTANT = "消息未能送达助手引擎，本次没有执行。可以安全重试。";

/** Follows the words of an answer whose check the application did not live to finish. */
export const ANSWER_NOT_CHECKED_NOTE = {
  code: "ANSWER_NOT_CHECKED",
  text: "The application ended before this answer was checked. Its claims, links and files are unconfirmed.",
} as const;
