import type { RunningJob } from "../../shared/channels/index.ts";
import {
  client,
  createLatest,
  el,
  pageElement,
  refusalSentence,
  showToast,
  store,
  t,
} from "../base/index.ts";

export interface RunningJobs {
  /** Those of every conversation. */
  current(): readonly RunningJob[];
  /** Draws those of the conversation on show anew, in the language of now. */
  render(): void;
}

/** The commands that run on in the background, above the composer of their conversation. `onChange` tells of any change. */
export function initRunningJobs(onChange: () => void): RunningJobs {
  const area = pageElement("runningJobs", HTMLElement);
  const summary = el("span", "running-jobs-summary");
  area.role = "group";
  area.replaceChildren(summary);
  const reports = createLatest();
  /** Progress comes every few seconds, and a button that is pressed just then must stay. */
  const rows = new Map<string, HTMLElement>();
  let jobs: readonly RunningJob[] = [];

  function draw(): void {
    const own = jobs.filter(({ sessionId }) => sessionId === store.get("activeSessionId"));
    for (const [id, row] of rows) {
      if (own.some((job) => job.id === id)) continue;
      rows.delete(id);
      row.remove();
    }
    for (const job of own) {
      const row = rows.get(job.id) ?? renderJob(job);
      if (!rows.has(job.id)) area.append(row);
      rows.set(job.id, row);
      showProgress(row, job);
    }
    area.hidden = own.length === 0;
    summary.textContent = area.ariaLabel = runningJobsText(own.length);
  }

  function render(): void {
    for (const row of rows.values()) row.remove();
    rows.clear();
    draw();
  }

  function take(running: readonly RunningJob[]): void {
    jobs = running;
    draw();
    onChange();
  }

  async function read(): Promise<void> {
    const isCurrent = reports.begin();
    const answer = await client.listRunningJobs();
    if (answer.ok && isCurrent()) take(answer.jobs);
  }

  client.onRunningJobs((running) => {
    reports.begin();
    take(running);
  });
  client.onConnection((isConnected) => isConnected && void read());
  store.on("activeSessionId", draw);
  void read();
  return { current: () => jobs, render };
}

export const runningJobsText = (count: number): string =>
  t(count === 1 ? "jobs.oneRunning" : "jobs.running", { count });

function renderJob({ id, name, command }: RunningJob): HTMLElement {
  const row = el("div", "running-job");
  const stop = el("button", "btn running-job-stop", {
    type: "button",
    textContent: t("jobs.stop"),
    "aria-label": t("jobs.stopNamed", { name }),
    onClick: () => void stopJob(id, stop),
  });
  row.append(
    el("bdi", "running-job-name", { textContent: name, title: command, dir: "ltr" }),
    el("span", "running-job-progress"),
    stop,
  );
  return row;
}

function showProgress(row: HTMLElement, { progress }: RunningJob): void {
  const element = row.querySelector(".running-job-progress");
  if (element) element.textContent = progress ? t("jobs.progress", { ...progress }) : "";
}

async function stopJob(jobId: string, button: HTMLButtonElement): Promise<void> {
  button.disabled = true;
  const answer = await client.stopJob(jobId);
  button.disabled = false;
  if (!answer.ok) showToast(refusalSentence(answer, t("jobs.stillRunning")), "warning");
}
