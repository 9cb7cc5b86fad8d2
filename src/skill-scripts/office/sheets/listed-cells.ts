import { shortList } from "../short-list.ts";
import { readRange } from "./growing-ranges.ts";

/** For the answer. One place may stand for many cells, as in "Sales!C2:C900". */
export const listedCells = (places: readonly string[], most?: number): string[] =>
  shortList(places, most, `${places.reduce((sum, place) => sum + cellsIn(place), 0)} cells`);

function cellsIn(place: string): number {
  const range = readRange(place);
  return range ? (range.toColumn - range.fromColumn + 1) * (range.toRow - range.fromRow + 1) : 1;
}
