import { setTimeout as pause } from "node:timers/promises";

/** Answers with the text of each PDF file in turn. It is empty where none could be read. */
export type PageReader = (places: readonly string[]) => AsyncGenerator<string, void>;
let readPages: PageReader = async function* () {
  yield "";
};
let waitsForPages = 0;
/** A turn waits for `milliseconds`. What has not been read by then is closed until it is. */
export function readPagesWith(reader: PageReader, milliseconds: number): void {
  readPages = reader;
  waitsForPages = milliseconds;
}

export const isPages = (place: string): boolean => /\.pdf$/i.test(place);

export const textsOfPages: PageReader = (places) => readPages(places);

export const untilLate = (): Promise<void> => pause(waitsForPages, undefined, { ref: false });
