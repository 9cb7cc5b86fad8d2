import type {
  CharacterRevision,
  CharacterWorldsRepository,
  PersonaRevision,
  WorldBookRevision,
} from "../library/index.ts";
import { codedError } from "../limits/index.ts";
import { KindAuthoring } from "./kind-authoring.ts";
import { normalizeCharacterCanonical } from "./normalize-character.ts";

export interface AuthoringOptions {
  readonly repository: CharacterWorldsRepository;
  /** Asked anew for each operation. */
  resolveOwnerScope(): string | null;
  /** Lets personas and world books be written too. The application leaves it off. */
  readonly allowLegacyKinds?: boolean;
}

/**
 * The one checked way in which the editor and the agent write the library. It touches no conversation: one that is
 * bound to an earlier revision stays on it.
 */
export class CharacterAuthoringService {
  readonly character: KindAuthoring<CharacterRevision>;
  readonly persona: KindAuthoring<PersonaRevision>;
  readonly worldBook: KindAuthoring<WorldBookRevision>;

  constructor({ repository, resolveOwnerScope, allowLegacyKinds = false }: AuthoringOptions) {
    const { characters, personas, worldBooks, blobs } = repository;
    const assertOwner = (claimed: string) => {
      const owner = resolveOwnerScope();
      if (!owner) throw codedError("IMPORT_OWNER_UNAVAILABLE", "Current owner scope is unavailable");
      if (owner !== claimed) throw codedError("IMPORT_OWNER_MISMATCH", "Owner scope changed");
    };
    const legacy = { blobs, assertOwner, isWritable: allowLegacyKinds };
    this.character = new KindAuthoring(
      {
        name: "character",
        code: "CHARACTER",
        store: characters,
        entityIdOf: ({ characterId }) => characterId,
        assetsOf: ({ cardAssets }) => cardAssets,
        normalize: normalizeCharacterCanonical,
        pinOf: ({ ownerScope, characterBookRevisionId: pin }) =>
          pin && worldBooks.rows.head(ownerScope, pin) ? pin : null,
      },
      { ...legacy, isWritable: true },
    );
    this.persona = new KindAuthoring(
      {
        name: "persona",
        code: "PERSONA",
        store: personas,
        entityIdOf: ({ personaId }) => personaId,
        assetsOf: ({ personaAssets }) => personaAssets,
      },
      legacy,
    );
    this.worldBook = new KindAuthoring(
      {
        name: "worldBook",
        code: "WORLD_BOOK",
        store: worldBooks,
        entityIdOf: ({ worldBookId }) => worldBookId,
        assetsOf: ({ bookAssets }) => bookAssets,
      },
      legacy,
    );
  }
}
