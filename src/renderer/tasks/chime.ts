import { untilIdle } from "../base/index.ts";

/** In hertz: rising for a success, falling for a failure. */
const TONES = { success: [659.25, 880], failure: [466.16, 349.23] } as const;
const TONE_GAP_S = 0.13;
/** An exponential ramp can't reach 0. */
const SILENT = 0.0001;
const LOUD = 0.16;
const SAMPLE_RATE = 44_100;
const CHIME_S = 0.37;
/** To make the sound takes the page some milliseconds, which the end of the turn itself needs first. */
const WAIT_MS = 500;

/**
 * Two short tones. Without an audio output there is no sound, and no failure. They are made off line and played as a
 * file, since opening an `AudioContext` holds the page still until the device has answered.
 */
export async function playChime(form: keyof typeof TONES): Promise<void> {
  try {
    await untilIdle(WAIT_MS);
    const studio = new OfflineAudioContext(1, Math.ceil(CHIME_S * SAMPLE_RATE), SAMPLE_RATE);
    for (const [index, frequency] of TONES[form].entries()) addTone(studio, frequency, TONE_GAP_S * index);
    const address = URL.createObjectURL(waveFile((await studio.startRendering()).getChannelData(0)));
    const sound = new Audio(address);
    sound.onended = sound.onerror = () => URL.revokeObjectURL(address);
    await sound.play();
  } catch (error) {
    console.warn("[tasks] no chime:", error);
  }
}

/** One channel of 32-bit floats. */
function waveFile(samples: Float32Array<ArrayBuffer>): Blob {
  const long = (...values: number[]) => Uint32Array.from(values);
  const short = (...values: number[]) => Uint16Array.from(values);
  const format = ["fmt ", long(16), short(3, 1), long(SAMPLE_RATE, SAMPLE_RATE * 4), short(4, 32)];
  const { byteLength } = samples;
  const parts = ["RIFF", long(36 + byteLength), "WAVE", ...format, "data", long(byteLength), samples];
  return new Blob(parts, { type: "audio/wav" });
}

function addTone(audio: OfflineAudioContext, frequency: number, start: number): void {
  const tone = new OscillatorNode(audio, { type: "sine", frequency });
  const volume = new GainNode(audio);
  volume.gain
    .setValueAtTime(SILENT, start)
    .exponentialRampToValueAtTime(LOUD, start + 0.02)
    .exponentialRampToValueAtTime(SILENT, start + 0.22);
  tone.connect(volume).connect(audio.destination);
  tone.start(start);
  tone.stop(start + 0.24);
}
