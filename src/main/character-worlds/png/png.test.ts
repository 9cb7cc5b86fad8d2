/*
 * Tests the PNG reader at two depths. The first group builds files from single chunks and mostly
 * calls the inspection alone, to pin down which structure is refused and with what message. The
 * second goes through the whole card parser, to settle which text payload wins, what is warned
 * about and what is fatal. Helpers assemble the files, so a case lists just the chunks that matter
 * to it.
 */
import { describe, expect, test } from "vitest";
import type { ImportLimitOverrides } from "../limits/index.ts";
import {
  cardJson,
  cardPng,
  END_CHUNK,
  frameChunk,
  headerChunk,
  IMAGE_CHUNK,
  type PngDamage,
  pngOf,
  type TestChunk,
  type TextForm,
  textChunk,
  uint32s,
} from "../testing/cards.ts";
import { refusalOf } from "../testing/refusal.ts";
import { parseCharacterCard } from "./index.ts";
import { inspectPng } from "./png-structure.ts";

/**
 * Latin-1 turns each character into one byte, so an escape such as \xe9 lands in the chunk as that
 * single byte.
 */
const raw = (type: string, data = ""): TestChunk => [type, Buffer.from(data, "latin1")];

describe("the structure of a PNG", () => {
  // Two pixels wide, so that a narrower frame can be moved: an x of 1 still fits, an x of 2 does
  // not.
  const header = headerChunk(2, 1);
  // Bit depth 1 with colour type 3, which allows a palette of two colours at most.
  const indexed = headerChunk(1, 1, [1, 3, 0, 0, 0]);
  const frames = (count: number): TestChunk => ["acTL", uint32s(count, 0)];
  // IDAT carries no sequence number, so after the frame control with 0 the next numbered chunk
  // must have 1.
  const firstFrame = [frameChunk(0, { width: 2 }), IMAGE_CHUNK];
  // Holds the sequence number and no image data, which is enough here because an inspection
  // inflates nothing.
  const frameData = (sequence: number): TestChunk => ["fdAT", uint32s(sequence)];

  test("the end of every PNG has the checksum that the standard gives it", () => {
    // The checksum covers the type and the data, and IEND has no data, so these four bytes are
    // constant.
    expect(cardPng().subarray(-4).toString("hex")).toBe("ae426082");
  });

  test("an inspection hands on the chunks with a card keyword, exactly spelled", () => {
    // The first two fail on case and on length. The third is a bare keyword without separator and
    // still counts as a card chunk.
    const texts = [
      raw("tEXt", "Chara\0x"),
      raw("tEXt", "charade\0x"),
      raw("zTXt", "ccv3"),
      raw("tEXt", "chara\0x"),
    ];
    // The unknown prVt passes because its first letter is lower case, and two IDAT chunks in a row
    // are allowed.
    const file = pngOf([headerChunk(8000, 5000), raw("prVt"), IMAGE_CHUNK, IMAGE_CHUNK, ...texts, END_CHUNK]);
    // The nine chunks include header and end. The metadata is 7 + 9 + 4 + 7 = 27 bytes, the two
    // texts without a card keyword included.
    expect(inspectPng(file)).toMatchObject({
      container: "png",
      chunkCount: 9,
      metadataBytes: 27,
      cardChunks: [{ keyword: "ccv3" }, { keyword: "chara" }],
      animation: null,
    });
    // Frame controls and frame data share one sequence, here 0, 1, 2, 3, and the second frame is
    // split over two data chunks.
    const animated = [
      header,
      frames(2),
      ...firstFrame,
      frameChunk(1, { x: 1 }),
      frameData(2),
      frameData(3),
      END_CHUNK,
    ];
    expect(inspectPng(pngOf(animated))).toMatchObject({
      container: "apng",
      animation: { frames: 2, plays: 0 },
    });
  });

  // Each list gets an IEND appended below. Among the less obvious rows: depth 4 is not allowed for
  // colour type 2, nine palette bytes are three colours where depth 1 has room for two, and an
  // indexed picture whose IDAT comes before any palette is reported as not consecutive. In the
  // rows on frame data, one has a frame too many and one repeats sequence number 1 where 2 is due.
  test.each<[string, TestChunk[]]>([
    ["PNG IHDR must be first", [IMAGE_CHUNK]],
    ["PNG IHDR is duplicated", [header, header]],
    ["PNG IHDR is invalid", [headerChunk(0, 1)]],
    ["PNG IHDR is invalid", [headerChunk(1, 1, [4, 2, 0, 0, 0])]],
    ["PNG IHDR is invalid", [headerChunk(1, 1, [8, 6, 0, 0, 2])]],
    ["PNG chunk type is invalid", [header, raw("text")]],
    ["PNG palette is invalid", [indexed, raw("PLTE", "123456789")]],
    ["PNG palette is invalid", [header, IMAGE_CHUNK, raw("PLTE", "123")]],
    ["PNG image data is not consecutive", [indexed, IMAGE_CHUNK]],
    ["PNG image data is not consecutive", [header, IMAGE_CHUNK, raw("tEXt"), IMAGE_CHUNK]],
    ["PNG image data is missing", [header]],
    ["PNG IEND is invalid", [header, IMAGE_CHUNK, raw("IEND", "x")]],
    ["APNG animation control is invalid", [header, IMAGE_CHUNK, frames(1)]],
    ["APNG frame count is invalid", [header, frames(0)]],
    ["APNG frame control is invalid", [header, ...firstFrame]],
    ["APNG frame control is invalid", [header, frames(1), frameChunk(0)]],
    ["APNG frame control is invalid", [header, frames(2), ...firstFrame, frameChunk(1, { x: 2 })]],
    ["APNG frame control is invalid", [header, frames(2), ...firstFrame, frameChunk(1, { dispose: 3 })]],
    ["APNG frame data is missing", [header, frames(2), frameChunk(0, { width: 2 }), frameChunk(1)]],
    ["APNG frame data is invalid", [header, frames(1), ...firstFrame, frameData(1)]],
    ["APNG frame data is invalid", [header, frames(2), ...firstFrame, frameChunk(1), frameData(1)]],
    ["APNG frame count or data is invalid", [header, frames(2), ...firstFrame]],
    ["APNG frame count or data is invalid", [header, frames(2), ...firstFrame, frameChunk(1)]],
  ])("%s (%#)", (message, chunks) => {
    // The message is compared because a code can cover several faults: PNG_IEND_INVALID stands for
    // both a bad and a missing end.
    expect(refusalOf(() => inspectPng(pngOf([...chunks, END_CHUNK])))?.message).toBe(message);
  });

  test.each<[keyof ImportLimitOverrides, string]>([
    ["maxContainerBytes", "PNG_CONTAINER_LIMIT_EXCEEDED"],
    ["maxPngChunkBytes", "PNG_CHUNK_LIMIT_EXCEEDED"],
    ["maxPngChunks", "PNG_CHUNK_COUNT_EXCEEDED"],
    ["maxPngMetadataBytes", "PNG_METADATA_LIMIT_EXCEEDED"],
    ["maxPngCardChunks", "PNG_CARD_CHUNK_COUNT_EXCEEDED"],
    ["maxPngCardMetadataBytes", "PNG_CARD_METADATA_LIMIT_EXCEEDED"],
    ["maxPngDecodedPayloadBytes", "PNG_PAYLOAD_LIMIT_EXCEEDED"],
    ["maxJsonBytes", "CARD_TOO_LARGE"],
  ])("a lowered %s reaches its step: %s", (limit, code) => {
    // One limit at a time is set to 0, so the file must pass the steps before it and fail exactly
    // there, with the lowered maximum in the error.
    expect(refusalOf(() => parseCharacterCard(cardPng(), { limits: { [limit]: 0 } }))).toMatchObject({
      code,
      maximum: 0,
    });
  });
});

describe("the card in a PNG", () => {
  const v3 = cardJson({ name: "灯台守" });
  const v2 = cardJson({ version: 2, name: "Mirror" });
  const ccv3 = textChunk("ccv3", v3);
  const chara = textChunk("chara", v2);
  // Question marks are outside the base64 alphabet, so this payload has a valid keyword but cannot
  // be decoded.
  const broken = textChunk("chara", "????");
  const parse = (texts: TestChunk[], limits?: ImportLimitOverrides) =>
    parseCharacterCard(cardPng({ texts }), { limits });

  test.each<TextForm>(["tEXt", "zTXt", "iTXt", "compressed iTXt"])(
    "is read from %s as from a JSON file",
    (form) => {
      const file = cardPng({ texts: [textChunk("chara", v3, form)], animated: true });
      // As a worker gets it: no Buffer, and not at the start of its memory.
      const view = new Uint8Array([0, ...file]).subarray(1);
      // Neither the text form nor the older keyword may leave a trace: just the container differs
      // from the result for plain JSON.
      expect(parseCharacterCard(view)).toEqual({ ...parseCharacterCard(v3), container: "apng" });
    },
  );

  // A usable ccv3 payload wins wherever it stands in the file. A chara payload that is equal,
  // different or broken costs a warning, not the import. The warnings must match in number as
  // well, so an extra one fails the case.
  test.each<[TestChunk[], string, object[]]>([
    [[chara, ccv3], "灯台守", [{ code: "PNG_PAYLOAD_PRECEDENCE" }]],
    [[ccv3, textChunk("chara", v3)], "灯台守", [{ code: "PNG_DUPLICATE_MIRROR_DEDUPED" }]],
    [[ccv3, textChunk("ccv3", v3, "zTXt")], "灯台守", [{ code: "PNG_DUPLICATE_PAYLOAD_DEDUPED", count: 2 }]],
    [[ccv3, broken], "灯台守", [{ code: "PNG_INVALID_MIRROR_IGNORED", reason: "PNG_BASE64_INVALID" }]],
    [
      [ccv3, chara, broken, textChunk("chara", v3)],
      "灯台守",
      [
        { code: "PNG_MIRROR_CONFLICT_IGNORED", conflictingPayloads: 2 },
        { code: "PNG_INVALID_PAYLOAD_IGNORED", keyword: "chara", count: 1 },
      ],
    ],
    [
      [textChunk("ccv3", v2), chara],
      "Mirror",
      [{ code: "PNG_PAYLOAD_DOWNGRADE", reason: "PNG_PAYLOAD_VERSION_MISMATCH" }],
    ],
  ])("of several payloads one is chosen, with a warning for the rest (%#)", (texts, name, warnings) => {
    expect(parse(texts)).toMatchObject({ canonical: { name }, compatibility: { warnings } });
  });

  // Two different ccv3 payloads are fatal even beside a good chara. The text e30= is base64 for
  // {}, and its variants are refused one by one: no padding, a line break, the URL alphabet, too
  // much padding, and e31=, whose unused last bits are not zero. In the raw iTXt rows the bytes
  // after the keyword are compression flag, method, language and translated keyword. Method 7 does
  // no harm while the flag is 0, so that row gets as far as the UTF-8 check.
  test.each<[string, TestChunk[]]>([
    ["PNG_PAYLOAD_CONFLICT", [ccv3, textChunk("ccv3", cardJson()), chara]],
    ["PNG_PAYLOAD_VERSION_MISMATCH", [broken, textChunk("ccv3", v2)]],
    ["NOT_A_CHARACTER_CARD", [textChunk("chara", Buffer.from("{}"))]],
    ...["", "e30", "e30=\n", "e3-_", "e===", "e31="].map((text): [string, TestChunk[]] => [
      "PNG_BASE64_INVALID",
      [textChunk("chara", text)],
    ]),
    ["PNG_BASE64_INVALID", [textChunk("chara", "\ufeffe30=", "iTXt")]],
    ["PNG_TEXT_INVALID", [raw("tEXt", "chara")]],
    ["PNG_TEXT_INVALID", [raw("iTXt", "chara\0\0\0\xe9\0\0e30=")]],
    ["PNG_UTF8_INVALID", [raw("iTXt", "chara\0\0\x07\0\0\xff")]],
    ["PNG_COMPRESSION_UNSUPPORTED", [raw("zTXt", "chara\0\x01")]],
    ["PNG_COMPRESSION_UNSUPPORTED", [raw("iTXt", "chara\0\x02\0\0\0")]],
    ["PNG_DECOMPRESSION_INVALID", [raw("zTXt", "chara\0\0")]],
  ])("%s (%#)", (code, texts) => {
    expect(refusalOf(() => parse(texts))?.code).toBe(code);
  });

  test("all payloads share one allowance, and a good one does not save a file that passes it", () => {
    // Exactly the size of one payload: the first fits, and the second is refused although it is a
    // mere duplicate.
    const limits = { maxPngDecodedPayloadBytes: v3.length };
    expect(parse([ccv3], limits).ok).toBe(true);
    expect(refusalOf(() => parse([ccv3, ccv3], limits))?.code).toBe("PNG_PAYLOAD_LIMIT_EXCEEDED");
  });

  test("bytes after a complete compressed stream are ignored", () => {
    const [type, data] = textChunk("chara", v2, "zTXt");
    // The extra bytes lie inside the chunk, behind the compressed stream. After IEND they would be
    // refused as trailing data.
    expect(parse([[type, Buffer.concat([data, Buffer.from("rest")])]]).canonical.name).toBe("Mirror");
  });

  // Apart from the damage each file is built with the defaults and read under the default limits,
  // the compression bomb included.
  test.each<[PngDamage, string]>([
    ["noCard", "NOT_A_CHARACTER_CARD"],
    ["truncated", "PNG_TRUNCATED"],
    ["wrongCrc", "PNG_CRC_INVALID"],
    ["trailingData", "PNG_TRAILING_DATA"],
    ["noEnd", "PNG_IEND_INVALID"],
    ["tooManyPixels", "PNG_PIXEL_LIMIT_EXCEEDED"],
    ["unknownCriticalChunk", "PNG_CRITICAL_CHUNK_UNSUPPORTED"],
    ["brokenBase64", "PNG_BASE64_INVALID"],
    ["compressionBomb", "PNG_PAYLOAD_LIMIT_EXCEEDED"],
    ["conflictingCards", "PNG_PAYLOAD_CONFLICT"],
  ])("the damage %s is refused with %s", (damage, code) => {
    expect(refusalOf(() => parseCharacterCard(cardPng({ damage })))?.code).toBe(code);
  });
});
