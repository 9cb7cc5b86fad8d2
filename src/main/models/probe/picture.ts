import { askInTakenForm, type ModelConnection, textsOfReply } from "../../../shared/model-question/index.ts";
import { isBusyOrSilent } from "./conformance.ts";
import { sendProbeRequest } from "./reply.ts";

/** A PNG with the word "PONG" in black on white. Some models refuse pictures of a few pixels. */
const PICTURE =
  "iVBORw0KGgoAAAANSUhEUgAAAOAAAABgAQMAAAA+U+x6AAAABlBMVEX///8AAABVwtN+AAAACXBIWXMAAAsTAAALEwEAmpwYAAABhUlEQVRIx+3VsY3FIAwAUCMKSkZgFEYLm11GyQiUFBE+2xgC+dFJ151OofmCxyfg2ATgbW/7o80iFv6NuAN4TBC5i9wTxAPAyJxAY4xO/8HYuvXCSIMdKy+ItGSgRRg36TXENnfvaHDGJHMzYWa0C+6A8mhFt+BhOhZG/4EOz44BT6u4e8yWRmnTNMoYeV+KFrOjh20TJnCKhpHmImFlpGlgFAGzl0MOPEfgGyaOeqB4EOKC5YZlQVqSjs6YYqE9POAe6gPmC/cHrIrbwXhcaBraR7QTxnxDim2c0RJKYulbGRjK73Af6M8PTD8hjN26esd6oa3tKBeWCfGOB4zwGdTYdpQiGfi1IBdbf5+V1vtAj1KcDSUTFkyK2zOGC88FnaYmZSa2vF2wJbUiLkjvG1qgpJY4dWakujo7UpmaCaU+Bb0g4oS9shv6G+qdUGlrWvYTxh5/RnvD0K6aClbCs6KT24jQ4HJJCRre7MCArUQVaXIWlKhbHEkPbd25F8v7sXnbf2zfdO99fbpR3o8AAAAASUVORK5CYII=";
const QUESTION = "Reply with the word in the picture and nothing else.";

/** Null when nobody answered. An endpoint that drops pictures answers too, but cannot know the word. */
export async function probePicture(connection: ModelConnection, timeoutMs: number): Promise<boolean | null> {
  const reply = await askInTakenForm(connection, { user: QUESTION, pictures: [PICTURE] }, (request) =>
    sendProbeRequest({ ...request, timeoutMs }),
  );
  if (!reply.ok) return isBusyOrSilent(reply) ? null : false;
  return textsOfReply(reply.json).some((text) => /\bpong\b/i.test(text));
}
