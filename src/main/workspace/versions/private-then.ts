import { isPathIn, PASSED_OVER_LIST, privateNamesIn } from "../../../shared/engine-plugins/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { closeAgain } from "../../files/index.ts";

/**
 * Who has the private lines taken out of a file may open that to everybody. Files that go back to what a version holds are therefore as
 * private as they were then, by the list that it holds too.
 */
export async function closeAsThen(
  root: string,
  files: readonly string[],
  readThen: (file: string) => Promise<Buffer | null | undefined>,
): Promise<void> {
  const list = await readThen(PASSED_OVER_LIST).catch((error) => {
    getLogger("workspace-version").warn("what was private then is not known: %s", errorMessage(error));
  });
  const names = privateNamesIn(String(list ?? "")).map((name) => name.normalize());
  const closed = files.filter((file) => names.some((name) => isPathIn(name, file.normalize())));
  if (closed.length > 0) await closeAgain(root, closed);
}
