/* While it reads a scan, the extraction script tells how far it is, on standard error and only to whoever asks for it. */

export interface ScanProgress {
  readonly pagesRead: number;
  readonly pages: number;
}

export const PROGRESS_VARIABLE = "TOVIX_TELL_SCAN_PROGRESS";

/** Whoever waits for the answer at a card sets here, in seconds of the script's life, when it is due with what was read by then. */
export const DUE_VARIABLE = "TOVIX_READ_UNTIL";

const LINE = /^scan: (\d+) of (\d+)$/gm;

export function tellScanProgress({ pagesRead, pages }: ScanProgress): void {
  if (process.env[PROGRESS_VARIABLE]) process.stderr.write(`scan: ${pagesRead} of ${pages}\n`);
}

/** The latest in what it has printed. */
export function scanProgressIn(complaint: string): ScanProgress | undefined {
  const [, pagesRead, pages] = [...complaint.matchAll(LINE)].at(-1) ?? [];
  return pages ? { pagesRead: Number(pagesRead), pages: Number(pages) } : undefined;
}
