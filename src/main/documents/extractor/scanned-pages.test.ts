/*
 * Counts on a stubbed recogniser to show with which flag each page is asked for, alone or among
 * others, after a text was kept for its picture.
 */
import type { PDFDocumentProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { expect, test, vi } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { keptText } from "./kept-texts.ts";
import { readPicture } from "./recognition.ts";
import { withScannedPages } from "./scanned-pages.ts";

// The spies keep the real module until `readPicture` gets its fixed answer below.
vi.mock(import("./recognition.ts"), { spy: true });

test("a page that was read once among others is taken as it is the next time, and read twice when it stands alone", async () => {
  dataFolderForTest();
  const picture = Buffer.from("page");
  // Each page encodes to the same bytes, those under which the text is kept.
  const canvas = { data: () => Buffer.from([0]), encode: async () => picture };
  const page = {
    getViewport: ({ scale }: { scale: number }) => ({ width: 500 * scale, height: 800 * scale }),
    render: () => ({ promise: Promise.resolve() }),
    cleanup: () => undefined,
  };
  const document = {
    getPage: async () => page,
    canvasFactory: { create: () => ({ canvas, context: {} }) },
  } as unknown as PDFDocumentProxy;
  vi.mocked(readPicture).mockResolvedValue("Rent: 900");
  await (await keptText(picture, 216)).keep("Rent: 900", false);
  const readTwice = async (...positions: number[]) => {
    // This forgets earlier calls but not the fixed answer.
    vi.mocked(readPicture).mockClear();
    const scanned = positions.map((position) => ({ position, printed: [] }));
    await withScannedPages(
      document,
      positions.map(() => ""),
      scanned,
    );
    return vi.mocked(readPicture).mock.calls.map(([, , , isReadTwice]) => isReadTwice);
  };
  // The two runs share one spy, so the second must wait for the first.
  expect([await readTwice(0, 1), await readTwice(0)]).toEqual([[false, false], [true]]);
});
