/*
 * Keeps the list of background commands and draws those of the active conversation, each with a
 * button to stop it, along with commands that broke off. Lists come from a request at the start
 * and at each new connection, and from reports the client pushes; both go through `take`, which
 * stores, draws and then tells the caller. Rows are kept by key between drawings, so a report
 * changes only the progress text of a row that stands already.
 */
import type { BrokenJob, RunningJob } from "../../shared/channels/index.ts";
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
  // Added to as ends are reported, for whichever conversation, and shortened only when the user
  // closes a row.
  let broken: readonly BrokenJob[] = [];

  function draw(): void {
    const isOwn = ({ sessionId }: Pick<RunningJob, "sessionId">) =>
      sessionId === store.get("activeSessionId");
    const own = jobs.filter(isOwn);
    const ended = broken.filter(isOwn);
    // Rows go when their job is in neither list, or belongs to a conversation no longer on show.
    // Deleting from a map while going through it is allowed.
    for (const [id, row] of rows) {
      if (own.some((job) => job.id === id) || ended.some((job) => endOf(job) === id)) continue;
      rows.delete(id);
      row.remove();
    }
    for (const job of own) {
      const row = rows.get(job.id) ?? renderJob(job);
      // Only a new row is appended, since appending one that stands would move it to the end.
      if (!rows.has(job.id)) area.append(row);
      rows.set(job.id, row);
      showProgress(row, job);
    }
    for (const job of ended) {
      // The text of an ended job does not change, so a row that stands needs nothing.
      if (rows.has(endOf(job))) continue;
      const row = renderBroken(job, () => {
        // Compares the object itself, so only this report goes. The drawing that follows then
        // finds no job for the row and removes it.
        broken = broken.filter((other) => other !== job);
        draw();
      });
      rows.set(endOf(job), row);
      area.append(row);
    }
    area.hidden = own.length + ended.length === 0;
    summary.textContent = area.ariaLabel = runningJobsText(own.length);
    summary.hidden = own.length === 0;
  }

  function render(): void {
    // Their words were set when they were built, so rows that were kept would stay in the former
    // language.
    for (const row of rows.values()) row.remove();
    rows.clear();
    draw();
  }

  function take(running: readonly RunningJob[]): void {
    jobs = running;
    draw();
    // Comes last, so that `current()` already gives the new list to whoever is told.
    onChange();
  }

  async function read(): Promise<void> {
    const isCurrent = reports.begin();
    const answer = await client.listRunningJobs();
    // A refused answer leaves the last known list standing.
    if (answer.ok && isCurrent()) take(answer.jobs);
  }

  client.onRunningJobs((running) => {
    // Makes an answer that `read` still waits for outdated, or an older list could replace this
    // one.
    reports.begin();
    take(running);
  });
  client.onBrokenJob((job) => {
    broken = [...broken, job];
    draw();
  });
  client.onConnection((isConnected) => isConnected && void read());
  store.on("activeSessionId", draw);
  void read();
  return { current: () => jobs, render };
}

export const runningJobsText = (count: number): string =>
  t(count === 1 ? "jobs.oneRunning" : "jobs.running", { count });

/**
 * The progress stays empty here; `showProgress` finds its element by class and fills it on each
 * drawing.
 */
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

/**
 * Keeps the row of an end apart from that of a running job with the same id: "7" and "end of 7"
 * can both stand in `rows`.
 */
const endOf = ({ id }: BrokenJob): string => `end of ${id}`;

/** Stays until the user has seen it: nothing else tells of this end. */
function renderBroken({ name, command, exitCode, lastWords }: BrokenJob, close: () => void): HTMLElement {
  const row = el("div", "running-job is-broken");
  // Compared with null, so that an exit code of 0 is still named.
  const end = exitCode === null ? t("jobs.broken") : t("jobs.brokenWith", { code: exitCode });
  row.append(
    el("bdi", "running-job-name", { textContent: name, title: command, dir: "ltr" }),
    el("span", "running-job-end", { textContent: end }),
    el("bdi", "running-job-name", { textContent: lastWords, title: lastWords, dir: "auto" }),
    el("button", "btn running-job-stop", {
      type: "button",
      textContent: t("jobs.close"),
      "aria-label": t("jobs.closeNamed", { name }),
      onClick: close,
    }),
  );
  return row;
}

function showProgress(row: HTMLElement, { progress }: RunningJob): void {
  const element = row.querySelector(".running-job-progress");
  if (element) element.textContent = progress ? t("jobs.progress", { ...progress }) : "";
}

/**
 * The button rests while the request is under way, so it can't be sent twice. The row is not
 * removed here, but by the next list without the job.
 */
async function stopJob(jobId: string, button: HTMLButtonElement): Promise<void> {
  button.disabled = true;
  const answer = await client.stopJob(jobId);
  button.disabled = false;
  if (!answer.ok) showToast(refusalSentence(answer, t("jobs.stillRunning")), "warning");
}
