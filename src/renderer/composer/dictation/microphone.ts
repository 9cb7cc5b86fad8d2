// A file of its own: the page's security policy lets no worklet come from text.
import workletUrl from "./capture-worklet.js?url";

const SAMPLE_RATE = 16_000;
/** A tenth of a second. */
const CHUNK_SAMPLES = 1_600;

export interface Listener {
  /** 16-bit little-endian samples, in Base64. */
  onFrame(frame: string): void;
  /** How loud the last frame was, from 0 to 1. */
  onLevel(level: number): void;
  /** The microphone was unplugged, or the system took it away. */
  onLost(): void;
}

/** Hears until `signal` aborts, also when that happens while it opens. Rejects when the microphone cannot be had. */
export async function openMicrophone(listener: Listener, signal: AbortSignal): Promise<void> {
  const untilAborted = (release: () => unknown) => {
    if (signal.aborted) release();
    else signal.addEventListener("abort", release);
    signal.throwIfAborted();
  };
  const cleaned = { echoCancellation: true, noiseSuppression: true, autoGainControl: true };
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { channelCount: 1, sampleRate: SAMPLE_RATE, ...cleaned },
  });
  untilAborted(() => stream.getTracks().map((track) => track.stop()));
  for (const track of stream.getTracks()) track.addEventListener("ended", listener.onLost, { signal });
  const context = new AudioContext({ sampleRate: SAMPLE_RATE });
  untilAborted(() => context.close());
  await context.audioWorklet.addModule(workletUrl);
  const node = new AudioWorkletNode(context, "tovix-pcm-capture", { numberOfInputs: 1, numberOfOutputs: 0 });
  untilAborted(() => node.port.close());
  const cut = createFrameCutter(listener);
  node.port.onmessage = ({ data }: MessageEvent<Float32Array>) => cut(data);
  context.createMediaStreamSource(stream).connect(node);
}

function createFrameCutter({ onFrame, onLevel }: Listener): (block: Float32Array) => void {
  const frame = new DataView(new ArrayBuffer(CHUNK_SAMPLES * 2));
  let filled = 0;
  let energy = 0;
  return (block) => {
    for (const sample of block) {
      const clamped = Math.max(-1, Math.min(1, sample));
      frame.setInt16(filled * 2, clamped * (clamped < 0 ? 32_768 : 32_767), true);
      energy += sample * sample;
      filled += 1;
      if (filled < CHUNK_SAMPLES) continue;
      onLevel(Math.min(1, 4 * Math.sqrt(energy / CHUNK_SAMPLES)));
      onFrame(btoa(String.fromCharCode(...new Uint8Array(frame.buffer))));
      filled = 0;
      energy = 0;
    }
  };
}
