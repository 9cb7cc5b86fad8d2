import { expect, it } from "vitest";
import { openingValuesIn } from "./opening-values.ts";

const HEX = "8f2b7c91e4a05d3367bf1c2a90de4f58";

it.each([
  [
    `aws_secret_access_key = kW9xT/4vQ2+bLz7RmP0sJd8hYf3GcN6uEa1XoViK`,
    "kW9xT/4vQ2+bLz7RmP0sJd8hYf3GcN6uEa1XoViK",
  ],
  ["mongodb+srv://shop:Kx9vT2pQ@cluster0.example.test/db", "Kx9vT2pQ"],
  ['<add key="Mail" value="Zw81kkPq02mmN4" />', "Zw81kkPq02mmN4"],
  ["<server><password>Hafen!2291x</password></server>", "Hafen!2291x"],
  [`private val apiToken = "${HEX}"`, HEX],
  ["login,password\nanna,Zw81kkPq02mm", "Zw81kkPq02mm"],
  [
    `curl -sS -H "Authorization: Bearer fws_live_8Kd92mQx71Lp" https://a.test -F file=@a.gz`,
    "fws_live_8Kd92mQx71Lp",
  ],
  ["headers = {'Authorization': 'Basic a2FpOlNlZ2VsNDIhMjI5MQ=='}", "a2FpOlNlZ2VsNDIhMjI5MQ=="],
  [`req.set("Authorization", "Token ${HEX}");`, HEX],
  [
    "Bearer eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0NTY3ODkwIn0.dozjgN",
    "eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0NTY3ODkwIn0.dozjgN",
  ],
])("finds what opens something in %s", (text, value) => {
  expect(openingValuesIn(text)).toEqual([value]);
});

it("takes no id, checksum, picture, placeholder or name in a program for a key", () => {
  const ordinary = `"id": "6d25f46c-4768-4561-9c4f-447a9a074fb7"
"sha": "${HEX}"
<script src="x.js" integrity="sha384-oqVuAfXRKap7fdgcCY5uykM6+R9GqQ8K/uxy9rx7HNQlGYl1kPzQho1wx4JwY8wC"></script>
src="data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk"
uses: actions/checkout@b4ffde65f46336ab88eb53be808477a3936bae11
videoId: dQw4w9WgXcQ
publicKey: "MFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAE"
className="css-1x2y3z4"
key: ctrl+shift+F12
token: \${{ secrets.GITHUB_TOKEN }}
API_KEY=your-api-key-here
-H "Authorization: Bearer $TOKEN_2" -H "Authorization: Bearer YOUR_TOKEN_1"
<path d="M10.5 3a7 7 0 1 0 4.2 12.6"/>
const isWide = base64Map.c2iUrl && 0xD8A0F3;`;
  for (const line of [...ordinary.split("\n"), ordinary]) expect(openingValuesIn(line)).toEqual([]);
});
