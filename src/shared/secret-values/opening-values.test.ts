import { expect, it } from "vitest";
import { openingValuesIn } from "./opening-values.ts";

const HEX = "8f2b7c91e4a05d3367bf1c2a90de4f58";

it.each([
  [
    `aws_secret_access_key = kW9xT/4vQ2+bLz7RmP0sJd8hYf3GcN6uEa1XoViK`,
    "kW9xT/4vQ2+bLz7RmP0sJd8hYf3GcN6uEa1XoViK",
  ],
  ["mongodb+srv://shop:Kx9vT2pQ@cluster0.example.test/db", "Kx9vT2pQ"],
  ["HOST=db.test\nDB=postgres://shop:Blue-River-42@db.test/shop", "Blue-River-42"],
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

it.each(["Kestrel-Harbour-7719", "P@ssw0rd123", "Tr0ub4dor&3", "hunter2"])(
  "finds %s wherever something is set that is called a password",
  (value) => {
    for (const text of [
      `module.exports = {\n  auth: { user: "roomly", pass: "${value}" },\n};`,
      `db:\n  host: db.test\n  password: ${value}`,
      `HOST=db.test\nDB_PASSWORD=${value}`,
      `<?php\ndefine( 'DB_PASSWORD', '${value}' );`,
      `<beans>\n<property name="password" value="${value}" />`,
      `CREATE DATABASE shop;\nALTER ROLE shop WITH PASSWORD '${value}';`,
      `服务器\n密码：${value}`,
    ])
      expect([text, openingValuesIn(text)]).toEqual([text, [value]]);
  },
);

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
password: Uint8Array;
Buffer.from(password, "utf16le");
password_encryption = scram-sha-256
field_password: Kennwort
password: 'db-pass-1'
url: http://user:pass1@a.test
password: \${DB_PASSWORD_1}
<path d="M10.5 3a7 7 0 1 0 4.2 12.6"/>
const isWide = base64Map.c2iUrl && 0xD8A0F3;`;
  for (const line of [...ordinary.split("\n"), ordinary]) expect(openingValuesIn(line)).toEqual([]);
});
