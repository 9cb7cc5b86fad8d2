import { listedIn } from "./judged-places.ts";
import { closedPlaces, filesIn, lookIntoPlaces, Reader } from "./private-contents.ts";
import { secretsIn } from "./private-copies.ts";
import { findPrivatePlaces } from "./private-places.ts";
import { SKIPPED_NAMES } from "./renamed-private-places.ts";
import { compare } from "./saved-as.ts";
import { SecretMarks } from "./secret-marks.ts";
import { isClosing } from "./suspicion.ts";

/**
 * Those of the files in a folder that hold what is private by now, or say it: the wages stood in the list of the staff before the user moved
 * them to a file of their own.
 */
export async function findPrivateAmong(folder: string, workspace: string): Promise<readonly string[]> {
  const { workspaces } = findPrivatePlaces(workspace);
  const closed = closedPlaces(listedIn(workspaces));
  const [reader, skipped] = [new Reader(), SKIPPED_NAMES];
  const { files, opened } = await lookIntoPlaces(closed, { skipped, reader });
  const secrets = secretsIn(files, opened);
  if (secrets.size === 0) return [];
  const isLeftOut = (place: string) => closed.has(place.normalize());
  const open = await filesIn(workspaces, { skipped, isLeftOut });
  const brought = await filesIn([folder], { skipped });
  const similar = await compare(brought, new SecretMarks(open, opened), { files, opened, secrets });
  const found = new Set(similar.filter(isClosing).map(({ place }) => place));
  for (const { place, stats } of brought)
    if (secrets.has(await reader.digestOf(place, stats))) found.add(place);
  return [...found];
}
