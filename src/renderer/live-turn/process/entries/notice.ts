/*
 * Renders a notice as a line of text, with a progress bar beneath it when its progress can be put
 * as a percentage.
 */
import type { NoticeEntry } from "../../../../shared/records/index.ts";
import { el } from "../../../base/index.ts";
import { LIVENESS_NOTICE_CODES, resolveNoticeDetail } from "../../model/index.ts";
import { progressPercent } from "../../status/index.ts";

/** Null when there is nothing to say. */
export function renderNoticeEntry(entry: NoticeEntry): HTMLElement | null {
  const detail = resolveNoticeDetail(entry);
  if (!detail) return null;
  const notice = el("div", `assistant-process-notice is-${entry.level || "info"}`);
  notice.classList.toggle("is-liveness", LIVENESS_NOTICE_CODES.has(entry.code));
  // Without progress the text sits directly in the notice; with it, the text gets a wrapper of its
  // own, even if no bar follows.
  if (!entry.progress) {
    notice.append(el("bdi", "", { textContent: detail }));
    return notice;
  }
  const words = el("div", "assistant-process-notice-text");
  words.append(el("bdi", "", { textContent: detail }));
  notice.append(words);
  const percent = progressPercent(entry.progress);
  // Zero percent is a real value and draws an empty bar; only null leaves the bar out.
  if (percent !== null) {
    notice.classList.add("is-progress");
    notice.append(progressBar(percent, detail));
  }
  return notice;
}

function progressBar(percent: number, label: string): HTMLElement {
  const track = el("div", "assistant-process-progress-track", {
    role: "progressbar",
    "aria-label": label,
    "aria-valuemin": 0,
    "aria-valuemax": 100,
    "aria-valuenow": Math.round(percent),
  });
  const fill = el("div", "assistant-process-progress-fill");
  // The width keeps its fraction while the announced value is rounded: 33.4 fills 33.4% and reads
  // as 33.
  fill.style.inlineSize = `${percent}%`;
  track.append(fill);
  return track;
}
