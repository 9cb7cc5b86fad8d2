import { errorMessage, getLogger } from "../base/index.ts";
import { type CutNumbers, findCutNumbers } from "../documents/index.ts";
import { nameFiles } from "./file-verdicts.ts";

export const isWorkbook = (file: string): boolean => /\.xls[xm]$/i.test(file);

/** One command may have made a hundred, and all of them alike. */
const MOST_WORKBOOKS = 10;
const MOST_COLUMNS = 5;

/**
 * For the model: what a command has just written is right in its source, and the digits are in no workbook any more. Only
 * the model knows whether such a number names something. Empty where all are short enough.
 */
export async function describeCutNumbers(folder: string, workbooks: readonly string[]): Promise<string> {
  const looked = workbooks.slice(0, MOST_WORKBOOKS);
  const found = await Promise.all(looked.map(async (file) => ({ file, columns: await look(file) })));
  const told = found.flatMap(({ file, columns }) => {
    const places = columns.map(
      ({ sheet, column, example }) => `${column} of ${JSON.stringify(sheet)} (${example})`,
    );
    return places.length > 0
      ? `${nameFiles(folder, [file])}, column ${places.slice(0, MOST_COLUMNS).join(", ")}`
      : [];
  });
  if (told.length === 0) return "";
  return (
    `[Tovix: Excel keeps 15 digits of a number, and these are longer: ${told.join("; ")}. Where they name something, such as ` +
    "orders, cards or accounts, their last digits are lost: write these columns again as texts, from the source and not from " +
    "the workbook, and let nothing on the way read them as numbers. In Python that is str(value), and dtype=str where " +
    "pandas reads them. Measured or computed values can stay.]"
  );
}

const look = (file: string): Promise<CutNumbers[]> =>
  findCutNumbers(file).catch((error) => {
    // A locked one, or half of one that a job still writes.
    getLogger("file-changes").info("%s is not looked at for long numbers: %s", file, errorMessage(error));
    return [];
  });
