/* Brings documents of older and other programs into the form that the readers know. */

import { existsSync, realpathSync } from "node:fs";
import { copyFile, mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { withFormulasKept } from "../../../shared/equation-fields/index.ts";
import { OFFICE_VERSION_FILES, officeProfile } from "../../../shared/office-profile/index.ts";
import { runProgram } from "./child-program.ts";
import { LAST_END_SECONDS } from "./reading.ts";

const LIMIT_MS = 110_000;
const LAST_RETRY_SECONDS = 60;

const MISSING =
  'LIBREOFFICE_MISSING: This format is read with LibreOffice, which is not installed. Install the runtime pack "libreoffice" and extract the file again, or ask the user for it as .docx, .xlsx, .pptx or PDF.';

function findProgram(): string {
  const { TOVIX_LIBREOFFICE_PROGRAM: given = "", PATH = "" } = process.env;
  const name = process.platform === "win32" ? "soffice.exe" : "soffice";
  const folders = [given, ...PATH.split(path.delimiter)].filter(Boolean);
  const program = folders.map((folder) => path.join(folder, name)).find((file) => existsSync(file));
  if (!program) throw new Error(MISSING);
  return program;
}

/** Hands `read` a copy in another format, which is gone afterwards. */
export async function withConverted<Result>(
  filePath: string,
  to: "docx" | "xlsx" | "pptx" | "pdf",
  read: (converted: string) => Promise<Result>,
): Promise<Result> {
  const program = findProgram();
  const folder = await mkdtemp(path.join(tmpdir(), "tovix-convert-"));
  try {
    // A name could be taken for an option, and the source's folder may not be written to.
    const source = path.join(folder, `document${path.extname(filePath)}`);
    const kept = to === "docx" && withFormulasKept(await readFile(filePath));
    await (kept ? writeFile(source, kept) : copyFile(filePath, source));
    // An open LibreOffice would take over a run that shares its profile.
    const profile = path.join(folder, "profile");
    const home = path.dirname(realpathSync(program));
    const version = OFFICE_VERSION_FILES.map((name) => path.join(home, name)).find(existsSync);
    for (const [place, text] of officeProfile(version ? await readFile(version, "utf8") : "")) {
      await mkdir(path.dirname(path.join(profile, place)), { recursive: true });
      await writeFile(path.join(profile, place), text);
    }
    const results = path.join(folder, "results");
    const args = ["--headless", `-env:UserInstallation=${pathToFileURL(profile)}`, "--convert-to", to];
    const env = { ...process.env, SAL_USE_VCLPLUGIN: "svp" };
    const convert = () => {
      // A mail may have used up most of the time for its other attachments.
      const limitMs = Math.min(LIMIT_MS, 1000 * (LAST_END_SECONDS - process.uptime()));
      return runProgram(program, [...args, "--outdir", results, source], { env, limitMs });
    };
    // It ends with status 0 also when it could not read the file.
    const converted = path.join(results, `document.${to}`);
    let { complaint } = await convert();
    // Where its build is not known, it begins anew with a new profile, and may end there without a word.
    if (!existsSync(converted) && process.uptime() < LAST_RETRY_SECONDS) ({ complaint } = await convert());
    if (!existsSync(converted))
      throw new Error(
        `LibreOffice could not read the file. It may be protected by a password, or damaged. ${complaint.slice(-300)}`.trim(),
      );
    return await read(converted);
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 });
  }
}
