import { expect, test } from "vitest";
import { cpuMsOf } from "../../shared/testing/cpu-time.ts";
import { redactSecrets } from "./redact.ts";

test("secrets leave the text, what surrounds them stays", () => {
  const cases: [string, string][] = [
    ["TOVIX_API_KEY=abc123 next", "TOVIX_API_KEY=[redacted] next"],
    ['{"apiKey":"a\\"b c","model":"m"}', '{"apiKey":"[redacted]","model":"m"}'],
    ["Authorization: Digest user=a, response=b\nHost: x", "Authorization: [redacted]\nHost: x"],
    ['headers {"Authorization":"Bearer abcdef123"}', 'headers {"Authorization":"[redacted]"}'],
    ["sent bearer abcdef123.x to it", "sent bearer [redacted] to it"],
    ["GET https://h/p?a=1&key=zzz&b=2", "GET https://h/p?a=1&key=[redacted]&b=2"],
    ["GET https://h/p?access_token=zzz#x", "GET https://h/p?access_token=[redacted]#x"],
    ["https://me:pass@host/repo.git", "https://me:[redacted]@host/repo.git"],
    ["key sk-abcdefghijklmnop1234 refused", "key [redacted] refused"],
    ["password: 'hunter2'", "password: '[redacted]'"],
  ];
  for (const [text, clean] of cases) expect(redactSecrets(text)).toBe(clean);
  for (const plain of [
    "input_tokens: 512",
    "https://host:8080/a@b",
    "the basic idea",
    "risk-free-and-sound-advice",
  ]) {
    expect(redactSecrets(plain)).toBe(plain);
  }
});

test("a long hostile text is read in linear time", () => {
  const cpuMs = cpuMsOf(() => {
    for (const piece of [
      "a-",
      "api_key",
      '"token":"\\',
      "http://a:",
      "-----BEGIN PRIVATE KEY-----",
      "?key=",
    ]) {
      redactSecrets(piece.repeat(20_000));
    }
  });
  expect(cpuMs).toBeLessThan(3000);
});
