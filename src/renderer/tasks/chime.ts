/** In hertz: rising for a success, falling for a failure. */
const TONES = { success: [659.25, 880], failure: [466.16, 349.23] } as const;
const TONE_GAP_S = 0.13;
/** An exponential ramp can't reach 0. */
const SILENT = 0.0001;
const LOUD = 0.16;

let output: AudioContext | undefined;

/** Two short tones. Without an audio output there is no sound, and no failure. */
export async function playChime(form: keyof typeof TONES): Promise<void> {
  try {
    output ??= new AudioContext();
    if (output.state === "suspended") await output.resume();
    for (const [index, frequency] of TONES[form].entries())
      playTone(output, frequency, output.currentTime + TONE_GAP_S * index);
  } catch (error) {
    console.warn("[tasks] no chime:", error);
  }
}

function playTone(audio: AudioContext, frequency: number, start: number): void {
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
