/*
 * Picks the reader for an Office file from the relations of its main part, while the package is
 * open.
 */
import { OfficePackage } from "./office-package.ts";
import type { Reading } from "./reading.ts";
import { readSlides } from "./slides.ts";
import { readWord } from "./word.ts";
import { readWorkbook } from "./workbook.ts";

/** By what the file holds: read by a wrong name, it would seem empty. */
export const readOfficeFile = (file: string | Buffer, isConverted: boolean): Promise<Reading> =>
  OfficePackage.read(file, async (office, mainPart) => {
    const types = (await office.relations(mainPart)).map(({ type }) => type);
    if (types.includes("worksheet")) return await readWorkbook(office, mainPart, isConverted);
    // A master is enough, so a presentation without slides still comes here.
    if (types.includes("slideMaster") || types.includes("slide")) return await readSlides(office, mainPart);
    // Word is the fallback for whatever matched neither test.
    return { ...(await readWord(office, mainPart)), unread: "" };
  });
