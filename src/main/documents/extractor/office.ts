import { OfficePackage } from "./office-package.ts";
import { readSlides } from "./slides.ts";
import { readWord } from "./word.ts";
import { readWorkbook } from "./workbook.ts";

/** By what the file holds: read by a wrong name, it would seem empty. */
export const readOfficeFile = (filePath: string): Promise<string> =>
  OfficePackage.read(filePath, async (office, mainPart) => {
    const types = (await office.relations(mainPart)).map(({ type }) => type);
    if (types.includes("worksheet")) return await readWorkbook(office, mainPart);
    return await (types.includes("slideMaster") || types.includes("slide") ? readSlides : readWord)(
      office,
      mainPart,
    );
  });
