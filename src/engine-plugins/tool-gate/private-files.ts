import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { PASSED_OVER_LIST, privatePlacesIn } from "../../shared/engine-plugins/index.ts";
import { fieldsOf } from "../../shared/values/index.ts";

const KEPT_PRIVATE =
  `The user keeps this private: \`${PASSED_OVER_LIST}\` names it below \`# private\`, so no tool opens it. ` +
  "Go on without it. If they now want you to read it, they say so, and you take it off that list first.";

/** Throws for a call that names what the user keeps from the model. Commands are kept from it by their confinement. */
export function refusePrivateFiles(directory: string, args: unknown): void {
  const list = path.join(directory, PASSED_OVER_LIST);
  if (!existsSync(list)) return;
  const places = privatePlacesIn(readFileSync(list, "utf8")).map((place) => path.join(directory, place));
  const isPrivate = (value: unknown) => {
    const file = typeof value === "string" ? path.resolve(directory, value) : "";
    return places.some((place) => file === place || file.startsWith(place + path.sep));
  };
  if (Object.values(fieldsOf(args)).some(isPrivate)) throw new Error(KEPT_PRIVATE);
}
