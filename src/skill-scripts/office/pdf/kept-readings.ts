import { readFile } from "node:fs/promises";
import { type Environment, setting } from "../../base/index.ts";
import { digestOfParts, keptNote, placeOfNote, writeNote } from "../kept-notes.ts";
import type { ScannedWord } from "./scanned-words.ts";
import type { Ink } from "./signs-in-ink.ts";

/** By the picture that was read: the page as it was given, and each of its copies with something black. */
export type Readings = Readonly<Record<string, readonly ScannedWord[]>>;

export const pictureKey = (picture: Uint8Array) => digestOfParts(picture).toString("base64url");

/** What was read of a page, so that the next run on it goes on where this one ends and sees no less. */
export function keptReadings(reader: string, ink: Ink) {
  const note = keptNote<Readings>(reader, ink.data);
  const load = async (): Promise<Readings> => (await note.load()) ?? {};
  const add = async (picture: string, words: readonly ScannedWord[]) =>
    note.save({ ...(await load()), [picture]: words });
  return { load, add };
}

const turnFile = (reader: string, picture: Uint8Array) => `${placeOfNote("turn", reader, picture)}.turn`;

/** In degrees, as an earlier run has found it. Null for a picture that none has looked at. */
export const keptTurn = (reader: string, picture: Uint8Array): Promise<number | null> =>
  readFile(turnFile(reader, picture), "utf8").then(Number, () => null);

export async function keepTurn(reader: string, picture: Uint8Array, turn: number): Promise<void> {
  await writeNote(turnFile(reader, picture), `${turn}`);
}

export async function earlierReadings(env: Environment, ink: Ink): Promise<(readonly ScannedWord[])[]> {
  const reader = setting(env, "TOVIX_EXTRACT_SCRIPT");
  return reader ? Object.values(await keptReadings(reader, ink).load()) : [];
}
