import type { RendererHeartbeat } from "../../shared/channels/index.ts";

const PERIOD_MS = 1000;

/** Tells the main process once a second that the page runs, and by how much it was late. */
export function initRendererHeartbeat(send: (beat: RendererHeartbeat) => void): void {
  let seq = 0;
  let expectedAt = performance.now();
  const beat = () => {
    const now = performance.now();
    const lag = Math.max(0, now - expectedAt);
    expectedAt = now + PERIOD_MS;
    seq += 1;
    try {
      send({ seq, rendererLagMs: Math.round(lag), visibilityState: document.visibilityState ?? "" });
    } catch (error) {
      console.warn("[heartbeat] not sent:", error);
    }
  };
  beat();
  setInterval(beat, PERIOD_MS);
}
