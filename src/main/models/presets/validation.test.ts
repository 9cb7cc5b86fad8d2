/*
 * Checks how `validateBaseUrl` repairs typed addresses and which ones it refuses.
 */
import { expect, it } from "vitest";
import { validateBaseUrl } from "./validation.ts";

it.each([
  ["127.0.0.1:8080/v1/", "http://127.0.0.1:8080/v1"],
  ["http：／／localhost：８０８０", "http://localhost:8080"],
  ["\u200f١٢٧.٠.٠.١:٨٠٨٠\u200f", "http://127.0.0.1:8080"],
  ["http:/127.0.0.1:8080", "http://127.0.0.1:8080"],
  ["https://https//own.example/v1", "https://own.example/v1"],
  ['"https://own.example/v1".', "https://own.example/v1"],
  ["own.example/v1。", "https://own.example/v1"],
  ["[::1]:8080", "http://[::1]:8080"],
  ["192.168.1.5:8080", "http://192.168.1.5:8080"],
  ["203.0.113.5:8080", "https://203.0.113.5:8080"],
  ["https://own.example/v1/chat/completions?version=2", "https://own.example/v1"],
  ["ftp://own.example", null],
  ["own example", null],
  ["nonsense", null],
  ["https://", null],
  ["user:password@own.example", null],
])("takes the address %j as %j", (typed, root) => expect(validateBaseUrl(typed)).toBe(root));
