import { execFile } from "node:child_process";
import { errorMessage, getLogger } from "../base/index.ts";
import { extractorScriptPath } from "../config/index.ts";
import { isPhonePhoto } from "./document-format.ts";

const TIME_LIMIT_MS = 60_000;
const MAX_JPEG_BYTES = 64 * 1024 * 1024;

/** A phone's photo in a form that the page and models can read. Null for any other file, and for one that is damaged. */
export async function jpegOfPhonePhoto(filePath: string): Promise<Buffer | null> {
  if (!isPhonePhoto(filePath)) return null;
  const options = {
    encoding: "buffer",
    maxBuffer: MAX_JPEG_BYTES,
    timeout: TIME_LIMIT_MS,
    windowsHide: true,
  } as const;
  return await new Promise((resolve) => {
    // It takes seconds, which the main process does not have.
    execFile(process.execPath, [extractorScriptPath(), "--jpeg", filePath], options, (error, photo) => {
      if (error) getLogger("files").warn("photo not converted: %s", errorMessage(error));
      resolve(error ? null : photo);
    });
  });
}
