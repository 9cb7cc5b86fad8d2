/** What tesseract.js runs in its threads. It has no types of its own. */
declare module "tesseract.js/src/worker-script/index.js" {
  export function dispatchHandlers(packet: unknown, answer: (packet: unknown) => void): void;
  export function setAdapter(adapter: {
    getCore(isWithoutLegacy: boolean, folder: string, response: unknown): Promise<StartCore>;
    gunzip(data: Uint8Array): Uint8Array;
    readCache(file: string): Promise<Uint8Array>;
  }): void;

  type StartCore = (options: unknown) => Promise<Core>;

  interface Core {
    TessBaseAPI: new () => Engine;
  }

  export interface Engine {
    /** -1 when it fails. */
    Init(dataPath: null, languages: string, ...rest: unknown[]): number;
    /** Of the lines, in radians. */
    GetGradient(): number;
    /** Lets go of the picture and what was read on it. */
    Clear(): void;
    /** Also of its languages. */
    End(): void;
  }
}

declare module "tesseract.js/src/worker-script/node/getCore.js" {
  import type { StartCore } from "tesseract.js/src/worker-script/index.js";

  export default function getCore(mode: number, folder: string, response: unknown): Promise<StartCore>;
}
