/*
 * The program of a recogniser's thread. That of tesseract.js loads all languages anew whenever they change, which takes as
 * long as reading a short page, and it loads a larger core than it needs.
 */

import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import path from "node:path";
import { parentPort } from "node:worker_threads";
import { gunzipSync } from "node:zlib";
import { OEM } from "tesseract.js";
import { dispatchHandlers, type Engine, setAdapter } from "tesseract.js/src/worker-script/index.js";
import getCore from "tesseract.js/src/worker-script/node/getCore.js";

/** Enough for a page in several scripts. Each takes up to 50 MB. */
const MAX_ENGINES = 3;

/** In radians. Lines that rise more are none. */
const MAX_GRADIENT = Math.PI / 4;

/** By their languages. The one that was used last comes last. */
const engines = new Map<string, Engine>();

/** Stands for the engine of the languages that it is given. */
function sharedEngine(NewEngine: new () => Engine): Engine {
  let engine: Engine;
  const own: Pick<Engine, "Init" | "End" | "GetGradient"> = {
    Init(dataPath, languages, ...rest) {
      const known = engines.get(languages);
      engine = known ?? new NewEngine();
      if (!known && engine.Init(dataPath, languages, ...rest) === -1) return -1;
      engines.delete(languages);
      engines.set(languages, engine);
      const [oldest] = engines;
      if (oldest && engines.size > MAX_ENGINES) {
        oldest[1].End();
        engines.delete(oldest[0]);
      }
      return 0;
    },
    End: () => engine.Clear(),
    /** Where it has found no line, it answers whatever stood in the memory. */
    GetGradient() {
      const gradient = engine.GetGradient();
      return Math.abs(gradient) < MAX_GRADIENT ? gradient : 0;
    },
  };
  return new Proxy(own as Engine, {
    get: (_, name: keyof Engine) => (name in own ? own[name as keyof typeof own] : engine[name].bind(engine)),
  });
}

setAdapter({
  async getCore(_, folder, response) {
    const start = await getCore(OEM.LSTM_ONLY, folder, response);
    return async (options) => {
      const core = await start(options);
      const NewEngine = core.TessBaseAPI;
      core.TessBaseAPI = function SharedEngine() {
        return sharedEngine(NewEngine);
      } as unknown as typeof NewEngine;
      return core;
    };
  },
  gunzip: (data) => gunzipSync(data),
  readCache(file) {
    const name = path.basename(file);
    const [language] = name.split(".");
    const data = `@tesseract.js-data/${language}/4.0.0_best_int/${name}`;
    return readFile(createRequire(import.meta.url).resolve(data));
  },
});

parentPort?.on("message", (packet) => dispatchHandlers(packet, (answer) => parentPort?.postMessage(answer)));
