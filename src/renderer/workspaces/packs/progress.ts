import { client, el, showToast, t } from "../../base/index.ts";

/** Shows how far a request has come, from the main process's first word of it to its answer. */
export async function withProgress<Answer>(
  textKey: string,
  subject: string,
  request: () => Promise<Answer>,
): Promise<Answer> {
  const bar = el("progress", "pack-progress", { max: 100, "aria-label": t(textKey) });
  let toast: HTMLElement | undefined;
  const stopListening = client.onWorkspacePackProgress((progress) => {
    if (progress.subject !== subject) return;
    if (!toast) {
      toast = showToast(t(textKey), "info", 0);
      toast.querySelector(".toast-msg")?.append(bar);
    }
    // Without a value the bar runs to and fro, as is right while files are listed or checked.
    if (progress.percent > 0) bar.value = progress.percent;
  });
  try {
    return await request();
  } finally {
    stopListening();
    toast?.remove();
  }
}
