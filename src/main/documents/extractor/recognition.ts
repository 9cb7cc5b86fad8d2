import { copyFile, mkdtemp, readFile, rm } from "node:fs/promises";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import path from "node:path";

/** In the other order, English is lost. */
const LANGUAGES = ["eng", "chi_sim"];

/** The recogniser sets blanks between Chinese words. */
const BLANK_IN_CHINESE = /(?<=[\p{sc=Han}，。、：；！？（）]) +(?=[\p{sc=Han}，。、：；！？（）])/gu;

export interface Recognizer {
  read(picture: Buffer): Promise<string>;
  close(): Promise<unknown>;
}

export async function startRecognizer(): Promise<Recognizer> {
  const { default: tesseract } = await import("tesseract.js");
  // It takes the data of all its languages from one folder.
  const langPath = await mkdtemp(path.join(tmpdir(), "tovix-ocr-"));
  try {
    for (const language of LANGUAGES) {
      const name = `${language}.traineddata.gz`;
      const data = createRequire(import.meta.url).resolve(
        `@tesseract.js-data/${language}/4.0.0_best_int/${name}`,
      );
      await copyFile(data, path.join(langPath, name));
    }
    // Without a handler a failure is thrown where nobody can catch it, beside the rejected call.
    const options = { langPath, cacheMethod: "none", errorHandler: console.error };
    const worker = await tesseract.createWorker(LANGUAGES, tesseract.OEM.LSTM_ONLY, options);
    await worker.setParameters({ tessedit_pageseg_mode: tesseract.PSM.AUTO });
    return {
      async read(picture) {
        const { text } = (await worker.recognize(picture)).data;
        return text
          .replace(BLANK_IN_CHINESE, "")
          .replace(/\n\s*\n/g, "\n")
          .trim();
      },
      close: () => worker.terminate(),
    };
  } finally {
    await rm(langPath, { recursive: true, force: true });
  }
}

export async function readImage(filePath: string): Promise<string> {
  const { default: sharp } = await import("sharp");
  // The decoder does not know bitmaps, and the recogniser does.
  const picture = /\.bmp$/i.test(filePath)
    ? await readFile(filePath)
    : await sharp(filePath).rotate().flatten({ background: "#ffffff" }).png().toBuffer();
  const recognizer = await startRecognizer();
  return await recognizer.read(picture).finally(recognizer.close);
}
