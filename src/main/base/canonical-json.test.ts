/*
 * Pins down the canonical text of JSON values and the signatures made over it. The first test
 * compares exact strings, since any change in order or escaping would make signatures already
 * given out fail. The second signs with fresh keys and verifies the same data with its members in
 * another order, then with one thing wrong at a time.
 */
import { generateKeyPairSync } from "node:crypto";
import { expect, test } from "vitest";
import { stableStringify } from "./canonical-json.ts";
import { signDetached, verifyDetached } from "./signatures.ts";

test("the canonical text is fixed for member order, numbers and escapes", () => {
  // Undefined members vanish while null stays. Keys sort by collation and not by code unit, which
  // would put "Zeta" and "aB" before "ab". Negative zero becomes 0, and a lone surrogate is
  // escaped.
  const cases: [unknown, string][] = [
    [{ b: 1, a: [true, null, "x"] }, '{"a":[true,null,"x"],"b":1}'],
    [{ gone: undefined, a: null }, '{"a":null}'],
    [{ Zeta: 1, alpha: 1, aB: 1, ab: 1, a_: 1, a1: 1 }, '{"a_":1,"a1":1,"ab":1,"aB":1,"alpha":1,"Zeta":1}'],
    [{ ö: 1, z: 1, o: 1 }, '{"o":1,"ö":1,"z":1}'],
    [[100, 0.1, 1e21, 1.5e-7, -0], "[100,0.1,1e+21,1.5e-7,0]"],
    ["a/b\u001f\ud800ä", '"a/b\\u001f\\ud800ä"'],
  ];
  for (const [value, text] of cases) expect(stableStringify(value)).toBe(text);
  // The collation holds both keys equal; the text must not depend on which came first.
  expect(stableStringify({ "a\u0000": 1, a: 2 })).toBe(stableStringify({ a: 2, "a\u0000": 1 }));
});

test("only an Ed25519 signature over the same data verifies", () => {
  const pem = { type: "spki", format: "pem" } as const;
  const pkcs8 = { type: "pkcs8", format: "pem" } as const;
  const keys = generateKeyPairSync("ed25519", { publicKeyEncoding: pem, privateKeyEncoding: pkcs8 });
  const rsa = generateKeyPairSync("rsa", {
    modulusLength: 2048,
    publicKeyEncoding: pem,
    privateKeyEncoding: pkcs8,
  });
  const signature = signDetached({ a: 1, b: "ü" }, keys.privateKey);
  expect(verifyDetached({ b: "ü", a: 1 }, signature, keys.publicKey)).toBe(true);
  // Padding signs at the end of the signature make no difference.
  expect(verifyDetached({ b: "ü", a: 1 }, `${signature}==`, keys.publicKey)).toBe(true);
  expect(() => signDetached({}, rsa.privateKey)).toThrow("Ed25519");
  // Signing with an RSA key throws, but verifying answers false for whatever does not fit, even
  // for undefined, which has no JSON text.
  const refused: [unknown, string | undefined, string | undefined][] = [
    [{ a: 2, b: "ü" }, signature, keys.publicKey],
    [undefined, signature, keys.publicKey],
    [{ a: 1, b: "ü" }, "", keys.publicKey],
    [{ a: 1, b: "ü" }, signature, "not a key"],
    [{ a: 1, b: "ü" }, signature, rsa.publicKey],
  ];
  for (const [payload, text, key] of refused) expect(verifyDetached(payload, text, key)).toBe(false);
});
