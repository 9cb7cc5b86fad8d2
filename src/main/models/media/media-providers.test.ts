/*
 * Takes one settings file through several starts of the models fixture, with the key store first
 * open, then locked, then open again. Each start reads what the one before it saved, so the order
 * of the steps matters.
 */
import { expect, test } from "vitest";
import { modelsFixture } from "../models-fixture.ts";

const FILE = "media-provider-settings.json";

test("an own key counts once it is whole, goes straight to its provider, and outlives a locked key store", async () => {
  const bench = modelsFixture();
  bench.service.env = {
    DASHSCOPE_API_KEY: "s",
    KLING_API_KEY: "s",
    TOVIX_GPU_IMAGE_ENDPOINT: "https://gpu.example",
  };
  // No provider has the id "gone", so it is missing from the image list expected below.
  bench.service.config = { media: { image: { providers: ["dashscope", "gone"], default: "dashscope" } } };
  bench.write(FILE, {
    speech: { source: "own", provider: "kling" },
    keys: { kling: { accessKey: "in-the-clear" } },
  });
  const { media } = await bench.start();
  // Kling makes no speech, so the stored speech choice comes back with an empty provider.
  expect(media.setModalityChoice("image", "own", "kling")).toMatchObject({
    speech: { source: "own", provider: "" },
    serviceProvidersByModality: {
      image: ["tovix", "dashscope"],
      video: ["dashscope", "kling"],
      speech: ["dashscope"],
    },
    keysPresent: { tovix: true, kling: false },
  });
  // Kling still lacks its secretKey here, so images fall back to the service's default.
  expect(media.getMediaProviderSpawnEnv()).toEqual({ TOVIX_IMAGE_PROVIDER: "dashscope" });
  const saved = await media.setProviderKey("kling", {
    accessKey: " ",
    secretKey: "new-secret",
    imageModel: "k2",
  });
  expect(bench.read(FILE) + JSON.stringify(saved)).not.toMatch(/in-the-clear|new-secret/);

  bench.keyStore.locked = true;
  const locked = (await bench.start()).media;
  await expect(locked.setProviderKey("zhipu", { apiKey: "key" })).rejects.toThrow("unavailable");
  const inClear = await locked.setProviderKey("zhipu", { apiKey: "key" }, { withoutEncryption: true });
  expect(inClear).toMatchObject({ keysPresent: { zhipu: true } });
  locked.setModalityChoice("video", "service", "kling");
  bench.keyStore.locked = false;
  // The zhipu key is stored but no choice names it, so none of its variables appear.
  expect((await bench.start()).getMediaProviderSpawnEnv()).toEqual({
    TOVIX_IMAGE_PROVIDER: "kling",
    TOVIX_VIDEO_PROVIDER: "kling",
    KLING_ACCESS_KEY: "in-the-clear",
    KLING_SECRET_KEY: "new-secret",
    KLING_IMAGE_MODEL: "k2",
    KLING_API_KEY: "",
    KLING_BASE_URL: "",
  });
});
