/* As Word, Excel and PowerPoint lock a file: its bytes are encrypted, and stand in a container that says how. */
import { createCipheriv, createHash, createHmac, randomBytes } from "node:crypto";
import { burn, type Entry } from "@kenjiuno/msgreader/lib/Burner.js";
import { TypeEnum } from "@kenjiuno/msgreader/lib/Reader.js";
import { KEYS_FOR, SEGMENT } from "../../shared/locked-office/index.ts";

/** As often as Office does it, so that trying many passwords takes long. */
const ROUNDS = 100_000;
/**
 * In bytes, for AES: content is filled up to a multiple of it, and a start value has this length.
 */
const BLOCK = 16;

/**
 * Four bytes, the lowest first. writeUInt32LE throws for values from 2 ** 32 on, so larger ones
 * must be split before.
 */
const number = (value: number) => {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
};

const hashOf = (...parts: Uint8Array[]) => createHash("sha512").update(Buffer.concat(parts)).digest();

/**
 * Fills up with zeros, since without automatic padding final() throws on a part of a block. 20
 * bytes get 12 more; 32 get none, thanks to the outer remainder. Of a longer start value, such as
 * a hash, the first 16 bytes count.
 */
function encrypted(content: Uint8Array, key: Uint8Array, start: Uint8Array): Buffer {
  const cipher = createCipheriv("aes-256-cbc", key, start.subarray(0, BLOCK)).setAutoPadding(false);
  const rest = Buffer.alloc((BLOCK - (content.length % BLOCK)) % BLOCK);
  return Buffer.concat([cipher.update(content), cipher.update(rest), cipher.final()]);
}

export function lockedPackage(content: Uint8Array, password: string): Uint8Array {
  const [salt, ownSalt, proof] = [randomBytes(16), randomBytes(16), randomBytes(16)];
  // The content is encrypted with this random key, and only the key with the password. Both are
  // new in each call, so the same file and password never give the same bytes twice.
  const [key, sealKey] = [randomBytes(32), randomBytes(64)];

  // The true length, in clear and in two halves, tells a reader where the zeros at the end begin.
  // 5,000,000,000 bytes become 705,032,704 and 1.
  const pieces: Buffer[] = [number(content.length % 2 ** 32), number(Math.floor(content.length / 2 ** 32))];
  // Each segment starts afresh, with a value made of the salt and its number from 0. Only the last
  // may be shorter, so SEGMENT must be a multiple of BLOCK, or zeros would get between the
  // segments.
  for (let at = 0; at < content.length; at += SEGMENT)
    pieces.push(encrypted(content.subarray(at, at + SEGMENT), key, hashOf(salt, number(at / SEGMENT))));
  const body = Buffer.concat(pieces);
  // Covers the length and the encrypted bytes, so it has to be made after them.
  const seal = createHmac("sha512", sealKey).update(body).digest();
  const sealed = (value: Uint8Array, purpose: string) =>
    encrypted(value, key, hashOf(salt, Buffer.from(purpose, "hex"))).toString("base64");

  // The salt comes before the password, and in each round the number before the last hash. Another
  // order gives another key, with which the file doesn't open.
  let hash: Buffer = hashOf(ownSalt, Buffer.from(password, "utf16le"));
  for (let round = 0; round < ROUNDS; round += 1) hash = hashOf(number(round), hash);
  // Each purpose gives a key of its own from the same slow hash, cut to the 32 bytes that AES-256
  // takes. The proof and its hash let a reader tell a wrong password before it decrypts the
  // content.
  const withPassword = (value: Uint8Array, purpose: string) =>
    encrypted(value, hashOf(hash, Buffer.from(purpose, "hex")).subarray(0, 32), ownSalt).toString("base64");

  const office = "http://schemas.microsoft.com/office/2006";
  // Describes what encrypted and hashOf do, and must change with them: 32 bytes of key are 256
  // bits, and SHA-512 gives 64 bytes. The two uses differ in their salt alone.
  const method = (value: Buffer) =>
    `saltSize="16" blockSize="${BLOCK}" keyBits="256" hashSize="64" cipherAlgorithm="AES" ` +
    `cipherChaining="ChainingModeCBC" hashAlgorithm="SHA512" saltValue="${value.toString("base64")}"`;
  const description =
    `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n` +
    `<encryption xmlns="${office}/encryption" xmlns:p="${office}/keyEncryptor/password"><keyData ${method(salt)}/>` +
    `<dataIntegrity encryptedHmacKey="${sealed(sealKey, KEYS_FOR.sealKey)}" encryptedHmacValue="${sealed(seal, KEYS_FOR.seal)}"/>` +
    `<keyEncryptors><keyEncryptor uri="${office}/keyEncryptor/password"><p:encryptedKey spinCount="${ROUNDS}" ` +
    `${method(ownSalt)} encryptedVerifierHashInput="${withPassword(proof, KEYS_FOR.proof)}" ` +
    `encryptedVerifierHashValue="${withPassword(hashOf(proof), KEYS_FOR.proofHash)}" ` +
    `encryptedKeyValue="${withPassword(key, KEYS_FOR.key)}"/></keyEncryptor></keyEncryptors></encryption>`;
  // Version 4.4, with the method described in XML.
  const info = Buffer.concat([number(0x40004), number(0x40), Buffer.from(description)]);
  return container(info, body);
}

/** With its length, up to a multiple of four bytes. */
function name(text: string): Buffer {
  // Two bytes a letter leave a remainder of 0 or 2, which is also what is missing up to four. 25
  // letters make 50 bytes and get 2 zeros, which the length before them doesn't count.
  const bytes = Buffer.from(text, "utf16le");
  return Buffer.concat([number(bytes.length), bytes, Buffer.alloc(bytes.length % 4)]);
}

/** Beside the two parts that matter, Office expects a fixed description of how they belong together. */
function container(info: Uint8Array, body: Uint8Array): Uint8Array {
  const versions = [number(1), number(1), number(1)];
  const [space, transform] = ["StrongEncryptionDataSpace", "StrongEncryptionTransform"];
  // 100 bytes: 4 + 4 for the numbers, 36 and 56 for the names. The map gives 104, since its length
  // counts its own four bytes too.
  const place = [number(1), number(0), name("EncryptedPackage"), name(space)];
  const kind = name("{FF9A3F03-56EF-4613-BDD5-5A41C1D07246}");
  // Children are positions in the list given to burn, not names.
  const folder = (title: string, ...children: number[]): Entry => ({
    ...{ name: title, type: TypeEnum.DIRECTORY, length: 0, children },
  });
  const file = (title: string, ...parts: Uint8Array[]): Entry => {
    // The library takes what lies at the start of its memory, and small buffers share theirs.
    const content = new Uint8Array(Buffer.concat(parts));
    return { name: title, type: TypeEnum.DOCUMENT, length: content.length, binaryProvider: () => content };
  };
  // The order is fixed by the numbers in the folders: Root Entry is 0, and the last one, within
  // the folder of the transform, is 10. An entry put in between moves all behind it, and the
  // numbers have to follow.
  return burn([
    { ...folder("Root Entry", 1, 2, 3), type: TypeEnum.ROOT },
    file("EncryptionInfo", info),
    file("EncryptedPackage", body),
    folder("\u0006DataSpaces", 4, 5, 6, 8),
    file("Version", name("Microsoft.Container.DataSpaces"), ...versions),
    file("DataSpaceMap", number(8), number(1), number(4 + Buffer.concat(place).length), ...place),
    folder("DataSpaceInfo", 7),
    file(space, number(8), number(1), name(transform)),
    folder("TransformInfo", 9),
    folder(transform, 10),
    file(
      "\u0006Primary",
      ...[number(8 + kind.length), number(1), kind, name("Microsoft.Container.EncryptionTransform")],
      ...[...versions, number(0), number(0), number(0), number(4)],
    ),
  ]);
}
