/* A picture goes to the model in a size that it takes, and with covers over what it was not shown in a text. */
import { createHash } from "node:crypto";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { GateVerdict, ShownPicture } from "../../../shared/engine-plugins/index.ts";
import {
  type PictureBox,
  type PictureWord,
  wordsInNote,
  wordsNoteOf,
} from "../../../shared/picture-words/index.ts";
import { type RecognisedWord, recogniseWords } from "../../documents/index.ts";
import { dataUrl, pictureForModel } from "../../files/index.ts";

/** By its longer side, a page is taken for one of A4. */
const PAGE_INCHES = 11.7;
/** In heights of a word: letters may hang over its edges. */
const RIM = 0.06;
const COVER = "#b0b0b0";

/**
 * With covers, the picture comes back in its given size with the boxes drawn on it, and nothing
 * else is told. Otherwise it may be made smaller, and its words come from the file's note or, if
 * there is none and the caller wants it, from recognition.
 */
export async function showPicture({
  picture,
  file = "",
  isToRecognise,
  covers,
}: ShownPicture): Promise<GateVerdict> {
  const given = Buffer.from(picture.replace(/^[^,]*,/, ""), "base64");
  if (covers) return { allow: true, picture: await withCovers(given, covers) };
  const fitting = await pictureForModel(given);
  // The note is checked against the picture as given: a smaller one would have another hash.
  const noted = await wordsNotedOf(file, given);
  const recognised = !noted && isToRecognise ? await wordsSeenOn(fitting?.bytes ?? given) : null;
  return {
    allow: true,
    ...(fitting && { picture: dataUrl(fitting) }),
    ...(fitting?.note && { message: fitting.note }),
    ...(noted && { words: noted }),
    ...(recognised && { words: recognised, areRecognised: true }),
  };
}

async function wordsNotedOf(file: string, picture: Buffer): Promise<readonly PictureWord[] | null> {
  const note = file && (await readFile(wordsNoteOf(file), "utf8").catch(() => ""));
  return note ? wordsInNote(note, createHash("sha256").update(picture).digest("hex")) : null;
}

async function wordsSeenOn(picture: Buffer): Promise<readonly PictureWord[] | null> {
  const folder = await mkdtemp(path.join(tmpdir(), "tovix-shown-"));
  try {
    const { default: sharp } = await import("sharp");
    const { width, height } = await sharp(picture).metadata();
    const recognise = async (turn: number) => {
      const file = path.join(folder, `${turn}.png`);
      // Transparent parts become white, as dark letters would be lost on sharp's default of black.
      await sharp(picture).rotate(turn).flatten({ background: "#ffffff" }).png().toFile(file);
      // The resolution is estimated from the longer side: 2340 pixels over 11.7 inches give 200
      // dots per inch.
      return await recogniseWords(file, Math.round(Math.max(width, height) / PAGE_INCHES));
    };
    const first = await recognise(0);
    // A number in place of words is the turn that the page needs, so it is recognised a second
    // time, turned by that. If a number comes again, there are no words.
    const turn = typeof first === "number" ? first : 0;
    const words = turn ? await recognise(turn) : first;
    return Array.isArray(words) ? words.map((word) => turnedBack(word, turn, width, height)) : null;
  } catch {
    // What can't be read as a picture shows the model nothing either.
    return null;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Where a word stands that was recognised after a turn, as the picture is sent. */
function turnedBack(word: RecognisedWord, turn: number, width: number, height: number): PictureWord {
  const back = (x: number, y: number): readonly [x: number, y: number] => {
    // After a quarter turn, x runs up the original's height: on a picture 1000 high, the point
    // (100, 40) goes back to (40, 900).
    if (turn === 90) return [y, height - x];
    if (turn === 180) return [width - x, height - y];
    return turn === 270 ? [width - y, x] : [x, y];
  };
  // A turn can swap the corners, so the smaller value is taken as left or top.
  const [[x1, y1], [x2, y2]] = [back(word.left, word.top), back(word.right, word.bottom)];
  // Heights are shares of the width as well, the one measure by which `withCovers` multiplies
  // again.
  return {
    text: word.text,
    ...{ left: Math.min(x1, x2) / width, right: Math.max(x1, x2) / width },
    ...{ top: Math.min(y1, y2) / width, bottom: Math.max(y1, y2) / width },
  };
}

async function withCovers(picture: Buffer, covers: readonly PictureBox[]): Promise<string> {
  const { default: sharp } = await import("sharp");
  const { width, height, format } = await sharp(picture).metadata();
  const boxes = covers.map(({ left, top, right, bottom }) => {
    const rim = RIM * (bottom - top);
    // A word from 0.2 to 0.4 across and from 0.10 to 0.15 down gets a rim of 0.003. On a picture
    // 1000 wide, its box begins at 197, 97 and is 206 by 56.
    const box = [left - rim, top - rim, right - left + 2 * rim, bottom - top + 2 * rim];
    const [x, y, across, down] = box.map((share) => share * width);
    return `<rect x="${x}" y="${y}" width="${across}" height="${down}" fill="${COVER}"/>`;
  });
  const drawing = `<svg width="${width}" height="${height}">${boxes.join("")}</svg>`;
  const bytes = await sharp(picture)
    .composite([{ input: Buffer.from(drawing) }])
    .toBuffer();
  return dataUrl({ type: `image/${format}`, bytes });
}
