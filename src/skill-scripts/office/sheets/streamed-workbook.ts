/*
 * Has a callback fill an ExcelJS stream writer, whose output collects in memory and comes back
 * joined once the commit is through.
 */
import { Writable } from "node:stream";
import ExcelJS from "exceljs";

/** Keeps no row once it is written. */
export async function streamed(fill: (workbook: ExcelJS.Workbook) => void): Promise<Uint8Array> {
  const pieces: Buffer[] = [];
  const stream = new Writable({
    write(piece: Buffer, _encoding, done) {
      pieces.push(piece);
      done();
    },
  });
  const workbook = new ExcelJS.stream.xlsx.WorkbookWriter({
    stream,
    useStyles: true,
    useSharedStrings: true,
  });
  // Not awaited: whatever `fill` adds must be there on return.
  fill(workbook);
  await workbook.commit();
  return Buffer.concat(pieces);
}
