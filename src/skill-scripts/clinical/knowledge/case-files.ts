/* The knowledge base is a folder with one file for each hospital stay. */
import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { type LooseRecord, parseJson, recordOf } from "../../../shared/values/index.ts";
import { writeWhole } from "../../base/index.ts";
import { type EmrCase, readCase } from "../record/emr-case.ts";
import { timeOf } from "../record/readings.ts";

const SUFFIX = ".case.json";

/** A file that holds no case is passed over, and so is never replaced either. */
async function readCaseFiles(folder: string, prefix = ""): Promise<{ file: string; emr: EmrCase }[]> {
  const names = existsSync(folder) ? await readdir(folder) : [];
  const found = [];
  for (const name of names.filter((name) => name.startsWith(prefix) && name.endsWith(SUFFIX))) {
    const file = path.join(folder, name);
    const record = recordOf(parseJson(await readFile(file, "utf8").catch(() => "")));
    if (record) found.push({ file, emr: readCase(record) });
  }
  return found;
}

export const loadCases = async (folder: string) => (await readCaseFiles(folder)).map(({ emr }) => emr);

/** For two cases under one file key. Many hospitals keep a record number for life, so the dates must not differ either. */
function isSameStay(one: EmrCase, other: EmrCase): boolean {
  const [from, otherFrom] = [one, other].map(({ encounter }) => timeOf(encounter.admittedAt));
  if (one.caseId && other.caseId)
    return one.caseId === other.caseId && (!from || !otherFrom || from === otherFrom);
  // Without any identifier, the same day of admission may be another patient's.
  if (!one.patientKey) return JSON.stringify(one) === JSON.stringify(other);
  return from !== null && from === otherFrom;
}

/** Replaces an earlier extraction of the same stay. Any other case under that name stays, and this one is numbered. */
export async function storeCase(folder: string, record: LooseRecord): Promise<string> {
  const emr = readCase(record);
  const key = (emr.patientKey || emr.caseId).replace(/[^\w-]/g, "") || "case";
  const json = JSON.stringify(record, null, 2);
  const earlier = (await readCaseFiles(folder, key)).find((stored) => isSameStay(emr, stored.emr));
  const file = earlier?.file ?? (await claimFreeName(folder, key));
  await writeWhole(file, json);
  return file;
}

async function claimFreeName(folder: string, key: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  for (let number = 1; ; number++) {
    const file = path.join(folder, `${key}${number > 1 ? `-${number}` : ""}${SUFFIX}`);
    try {
      await writeFile(file, "", { flag: "wx" });
      return file;
    } catch (error) {
      if (!existsSync(file)) throw error;
    }
  }
}
