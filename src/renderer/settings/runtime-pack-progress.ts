/*
 * Draws one button with a progress ring for all program installs that are under way. Each progress
 * event replaces the entry of its program in a map, and draw sums the map up into a single ring.
 * Entries that have ended stay until a timer or a click forgets them, and an empty map hides the
 * button.
 */
import "./styles/runtime-pack-progress.css";
import "./texts/index.ts";
import { html, render } from "lit-html";
import type { RuntimePackProgress } from "../../shared/channels/index.ts";
import { client, onLocaleChange, pageElement, t } from "../base/index.ts";

const DONE_SHOWN_MS = 4000;

type Ring =
  | { readonly state: "downloading"; readonly percent: number }
  | { readonly state: "indeterminate" | "done" | "failed"; readonly percent?: undefined };

const isOver = ({ phase }: RuntimePackProgress) => phase === "installed" || phase === "failed";

/** One ring for all installs: what still runs comes first, then a failure. */
function ringOf(installs: readonly RuntimePackProgress[]): Ring {
  // A failure is not shown while another install runs. It appears once nothing runs any more.
  const running = installs.filter((install) => !isOver(install));
  if (running.length === 0)
    return { state: installs.some(({ phase }) => phase === "failed") ? "failed" : "done" };
  // Adds up bytes and not percentages, so large programs weigh more: 30 of 100 and 50 of 300 bytes
  // give 80 of 400, which is 20 percent. An unknown size counts as 0.
  const sum = (field: "writtenBytes" | "totalBytes") =>
    running.reduce((bytes, install) => bytes + (install[field] ?? 0), 0);
  if (sum("totalBytes") === 0) return { state: "indeterminate" };
  const percent = Math.floor((100 * sum("writtenBytes")) / sum("totalBytes"));
  // An install without a known total still adds its written bytes, so the share can pass 100 and
  // is capped.
  return { state: "downloading", percent: Math.min(100, percent) };
}

/**
 * The path length of 100 lets the percentage serve directly as the length of the dash. A quarter
 * of the ring stands for progress of unknown size.
 */
const drawRing = ({ state, percent }: Ring, onClick: () => void) => html`
  <button type="button" class="btn pack-progress" data-state=${state} @click=${onClick}>
    <svg viewBox="0 0 16 16" aria-hidden="true">
      <circle class="pack-progress-track" cx="8" cy="8" r="6"></circle>
      <circle class="pack-progress-fill" cx="8" cy="8" r="6" pathLength="100"
        stroke-dasharray="${percent ?? (state === "indeterminate" ? 25 : 100)} 100"></circle>
    </svg>
    <span>${t(`runtimePackProgress.${state}`, { percent: percent ?? 0 })}</span>
  </button>`;

/** Shows in the top bar that programs are installed, whoever asked for them. A failure stays until it is clicked. */
export function initRuntimePackProgress(openProgramsPage: () => void): void {
  const container = pageElement("runtimePackProgress", HTMLElement);
  const installs = new Map<string, RuntimePackProgress>();
  let hiding: ReturnType<typeof setTimeout> | undefined;

  function draw(): void {
    // Any new event stops the countdown first, so a ring that is busy again is not taken away by
    // an old timer.
    clearTimeout(hiding);
    container.hidden = installs.size === 0;
    if (container.hidden) return;
    const ring = ringOf([...installs.values()]);
    render(drawRing(ring, showDetails), container);
    // Only success goes away by itself. A ring that has failed sets no timer.
    if (ring.state === "done") hiding = setTimeout(forgetEnded, DONE_SHOWN_MS);
  }

  function forgetEnded(): void {
    // Running installs stay, so a click during a download leaves the ring in place. A Map may lose
    // entries while it is iterated.
    for (const install of installs.values()) if (isOver(install)) installs.delete(install.id);
    draw();
  }

  function showDetails(): void {
    forgetEnded();
    openProgramsPage();
  }

  client.onRuntimePackProgress((progress) => {
    // A program that was there already ends without having begun.
    if (progress.phase === "installed" && !installs.has(progress.id)) return;
    installs.set(progress.id, progress);
    draw();
  });
  // The ring's label is translated when it is drawn, so a new language needs a new drawing.
  onLocaleChange(draw);
}
