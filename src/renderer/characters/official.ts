import type { Refusal } from "../../shared/channels/index.ts";
import { client } from "../base/index.ts";

interface Installable {
  readonly id: string;
  readonly displayName: string;
  /** Empty until an official character is installed. */
  readonly currentRevisionId: string;
  /** Empty for one of the user's own. */
  readonly officialId: string;
  readonly updateAvailable?: boolean;
}

/** The character with a revision that can be bound: an official one is installed first. */
export async function installOfficialCharacter<Character extends Installable>(
  character: Character,
): Promise<Character | Refusal> {
  const { officialId, currentRevisionId, updateAvailable } = character;
  if (!officialId || (currentRevisionId && !updateAvailable)) return character;
  const answer = await client.characterWorlds.installOfficialCharacter(officialId);
  if (!answer.ok) return answer;
  return {
    ...character,
    id: answer.characterId,
    currentRevisionId: answer.revisionId,
    displayName: answer.displayName,
    installedVersion: answer.version,
    updateAvailable: false,
  };
}
