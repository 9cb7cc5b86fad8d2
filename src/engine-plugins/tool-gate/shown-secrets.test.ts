import { expect, it } from "vitest";
import { changeSecrets } from "./shown-secrets.ts";

const KEY = "9f86d081884c7d659a2feaa0c55ad015";
const PEM_LINES = Array(3).fill(`MIIEvgIBADANBgkqhkiG9w0BAQEF${KEY}`).join("\n");

const hide = (source: string, text: string) => changeSecrets(text, JSON.stringify({ source }), () => "?");

it.each([
  ["/a/.env", `6: WEATHER_KEY=${KEY}\n7: ZONE=Europe/Berlin`, "6: WEATHER_KEY=?\n7: ZONE=Europe/Berlin"],
  ["cat .env", "export DB_PASSWORD='Sommer!2019'", "export DB_PASSWORD='?'"],
  [
    "grep -rn password .",
    "src/a.test.ts:3:password: 'Sommer!2019'\nconfig/app.yml:7:  password: Sommer!2019",
    "src/a.test.ts:3:password: 'Sommer!2019'\nconfig/app.yml:7:  password: ?",
  ],
  ["wifi.txt", "密码：Sommer$2019（新）", "密码：?（新）"],
  ["shop.yml", "url: postgres://shop:Kx9vT2pQ@db:5432/shop", "url: postgres://shop:?@db:5432/shop"],
  ["sync.py", "headers = {'X-Auth': 'ghp_R7kQ2mX9vLb4TzPf8WnC3sYj'}", "headers = {'X-Auth': '?'}"],
  [
    "/home/a/.ssh/id_rsa",
    `-----BEGIN RSA PRIVATE KEY-----\n${PEM_LINES}\n-----END RSA PRIVATE KEY-----`,
    "-----BEGIN RSA PRIVATE KEY-----?-----END RSA PRIVATE KEY-----",
  ],
  [
    "export.csv",
    '1: name,username,password\n2: gmx.net,anna,sonnenblume\n3: shop,anna,"Kat,ze77!"',
    '1: name,username,password\n2: gmx.net,anna,?\n3: shop,anna,"?"',
  ],
  [
    "extract Zugang.xlsx",
    '{"text":"## A\\n| Seite | Passwort |\\n| --- | --- |\\n| gmx.net | Katze!77 |"}',
    '{"text":"## A\\n| Seite | Passwort |\\n| --- | --- |\\n| gmx.net | ? |"}',
  ],
  ["密码.txt", "工行网银：Icbc#5566\n微信 - sonne", "工行网银：?\n微信 - ?"],
  // As a program prints a workbook.
  [
    "python3 list.py",
    "('Raum', 'Schlüssel', 'Wer')\n(204, 'A-17', 'Beck')\n('Seite', 'Login', 'Kennwort')\n('gmx.net', 'anna', 'sonne')\n('eBay', 'anna', 'Katze!77')",
    "('Raum', 'Schlüssel', 'Wer')\n(204, 'A-17', 'Beck')\n('Seite', 'Login', 'Kennwort')\n('gmx.net', 'anna', '?')\n('eBay', 'anna', '?')",
  ],
  // A word is a password where others are kept.
  ["a.yml", "password: geheim\ntype: string\npwd: Hund+Katze3", "password: ?\ntype: string\npwd: ?"],
  [".env", "MODE=live\nDB_PASSWORD=winter", "MODE=live\nDB_PASSWORD=?"],
  [".env", "MAIL_PASSWORD=Hafen1234!\nDB_PASSWORD=Protest2024", "MAIL_PASSWORD=?\nDB_PASSWORD=?"],
  [
    "letter.pdf",
    "Kundennummer: 0023041188\nPersönliches Kennwort: 38291746",
    "Kundennummer: 0023041188\nPersönliches Kennwort: ?",
  ],
  [
    "mail.eml",
    "das neue Passwort für den Drucker lautet Sommer#26",
    "das neue Passwort für den Drucker lautet ?",
  ],
])("finds what opens something in %s", (source, text, hidden) => {
  expect(hide(source, text)).toBe(hidden);
});

it.each([
  [".env", "ZONE=Europe/Berlin\nTOKEN=\nDB_PASSWORD=changeme\nSECRET=$VAULT_SECRET\nKEY_PATH=~/a1/key2.pem"],
  ["表单.md", "密码：请输入8位以上\n确认密码：8-16位字母和数字，须含A1!\n| 密码 | 默认为Admin2 |"],
  ["home.yaml", "password: !secret wifi_password\ntoken: Optional[Token2]"],
  ["api.test.ts", `login("a@b.test", "Passw0rd!"); const user = { password: "Sommer!2019" };`],
  ["client.ts", "const token = await refreshAccessToken2(user.token2, options);"],
  ["package-lock.json", `"integrity": "sha512-${KEY}${KEY}==", "json web token", "b",\n"x1!abc", "y1!abc"`],
  ["letter.html", `<a href="https://shop.test/off?token=${KEY}">`],
  ["deploy.yaml", "secret: my-app-tls2\ntoken_expires: 2027-01-05T10:00:00Z"],
  [
    "Passwortregeln.docx",
    "Ab 2027 gilt ISO27001: zwölf Zeichen.\nNamen: verboten.\nWechsel: jährlich.\nFragen: an die IT.",
  ],
  ["Passwort-Manager.md", "| Name | Preis |\n| --- | --- |\n| KeePassXC | frei |\n| LastPass | 3 € |"],
  ["schema.yml", `password: string\nprimary_key: ${KEY}`],
  ["apt list", "base-passwd 3.6.1\npasswd 1:4.13+dfsg1-1+deb12u1"],
  ["tickets.csv", "id;user;password reset\n1;Beck;done1\n2;Meier;open2"],
  ["ci.yml", "password: '{{ vault.deploy_2 }}'\ntoken: $API_TOKEN2"],
  ["git log", `commit ${KEY}\n  Ask for the password: it was forgotten`],
])("leaves alone what opens nothing in %s", (source, text) => {
  expect(hide(source, text)).toBe(text);
});
