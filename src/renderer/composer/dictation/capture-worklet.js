/* Runs in the browser's audio thread, and hands each block of the microphone to the page. */
registerProcessor(
  "tovix-pcm-capture",
  class TovixPcmCapture extends AudioWorkletProcessor {
    process([input]) {
      if (input?.[0]?.length) this.port.postMessage(input[0].slice());
      return true;
    }
  },
);
