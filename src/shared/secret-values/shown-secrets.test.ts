import { readdirSync, readFileSync } from "node:fs";
import { expect, it } from "vitest";
import { changeCandidates } from "./shown-secrets.ts";

const KEY = "9f86d081884c7d659a2feaa0c55ad015";
const PEM_LINES = Array(3).fill(`MIIEvgIBADANBgkqhkiG9w0BAQEF${KEY}`).join("\n");

const hide = (source: string, text: string) => changeCandidates(text, JSON.stringify({ source }), () => "?");

it.each([
  [
    "/a/.env",
    `6: WEATHER_KEY=${KEY}\n7: MAIL_PW=Hafen7\n8: BANK_PIN=48213`,
    "6: WEATHER_KEY=?\n7: MAIL_PW=?\n8: BANK_PIN=?",
  ],
  [
    "/a/.env",
    "JWT_SECRET=keyboardcat # old\nexport ADMIN_TOKEN='opensesame'\nDB_PASSWORD=correct horse battery\nDEBUG=false",
    "JWT_SECRET=? # old\nexport ADMIN_TOKEN='?'\nDB_PASSWORD=?\nDEBUG=false",
  ],
  [".pgpass", "db.firma.test:5432:shop:kai:Kx9vT2pQ", "db.firma.test:5432:shop:kai:?"],
  [
    "notes.md",
    "Pass for the router: sunflower\nRouter pass is moonlight\n| User | Pass |\n|---|---|\n| ann | starfish |",
    "Pass for the router: ?\nRouter pass is ?\n| User | Pass |\n|---|---|\n| ann | ? |",
  ],
  [".netrc", "machine nas.test login kai password sonnenblume", "machine nas.test ? ? password ?"],
  [
    "a.yml",
    "a:\n  password: winter\n  pwd: $Kai7!x\n  pass: kai.Segel!7",
    "a:\n  password: ?\n  pwd: ?\n  pass: ?",
  ],
  [
    "a.sh",
    "mysqldump -u root -pSegel42! shop; curl -u kai:Kai7!x nas.test",
    "mysqldump -u root -p? shop; curl -u kai:? nas.test",
  ],
  ["log.json", String.raw`"Gr\u00fcn2024 caf\u00e9"`, String.raw`"Gr\? caf\u00e9"`],
  ["a.sh", "redis-server --requirepass Mond77see", "redis-server --requirepass ?"],
  [
    "labels.js",
    'fetch("https://labels.test/new?key=Qx81-mmz-55tr&size=2"); get("https://a.test/?api_key=$KEY")',
    'fetch("https://labels.test/new?key=?&size=2"); get("https://a.test/?api_key=$KEY")',
  ],
  [
    "a.sh",
    `curl "https://a.test/v1?id=Kx9vT2pQ&token=${KEY}" https://b.test/?pass=winter`,
    'curl "https://a.test/v1?id=Kx9vT2pQ&token=?" https://b.test/?pass=?',
  ],
  [
    "map.html",
    '<a href="https://maps.test/js?key=AIzaR7kQ2mX9vLb4TzPf8WnC3sYj&v=3">',
    '<a href="https://maps.test/js?key=?&v=3">',
  ],
  ["shop.yml", "url: postgres://shop:Kx9vT2pQ@db:5432/shop", "url: postgres://shop:?@db:5432/shop"],
  ["config.json", '{"user":"kai","password":"Segel boot 42"}', '{"user":"kai","password":"?"}'],
  [
    "config.json",
    '{\n"port": 4310,\n"pin": 4821,\n"host": "nas"\n}',
    '{\n"port": 4310,\n"pin": ?,\n"host": "nas"\n}',
  ],
  [
    "replace_text; cat",
    'Safe: 4821\n{\n  "ok": true,\n  "replaced": {\n    "phrases": 1\n  }\n}\nGate: 7350',
    'Safe: ?\n{\n  "ok": true,\n  "replaced": {\n    "phrases": 1\n  }\n}\nGate: ?',
  ],
  ["config.php", "define( 'DB_PASSWORD', 'hafenrundfahrt' );", "define( 'DB_PASSWORD', '?' );"],
  ["sync.py", "get(url, {'X-Auth': 'ghp_R7kQ2mX9vLb4TzPf8WnC3sYj'})", "get(url, {'X-Auth': '?'})"],
  [
    "/home/a/.ssh/id_rsa",
    `-----BEGIN RSA PRIVATE KEY-----\n${PEM_LINES}\n-----END RSA PRIVATE KEY-----`,
    "-----BEGIN RSA PRIVATE KEY-----?-----END RSA PRIVATE KEY-----",
  ],
  [
    "export.csv",
    '1: name,username,password\n2: gmx.test,anna,sonnenblume\n3: shop,anna,"Kat,ze77!"',
    '1: name,username,password\n2: gmx.test,anna,?\n3: shop,anna,"?"',
  ],
  [
    "extract a.xlsx",
    '{"text":"## A\\n| Seite | Passwort |\\n| --- | --- |\\n| gmx.test | blaue Katze |"}',
    '{"text":"## A\\n| Seite | Passwort |\\n| --- | --- |\\n| gmx.test | ? |"}',
  ],
  [
    "a.xlsx.txt",
    "3: A1: | Seite | Passwort |\n4: | --- | --- |\n5: A1204: | gmx.test | blaue Katze |",
    "3: A1: | Seite | Passwort |\n4: | --- | --- |\n5: A1204: | gmx.test | ? |",
  ],
  // As programs print a workbook.
  [
    "list.mjs",
    "Wo | Kennwort | Notiz\ngmx.test | sonne\nBahn | blaue Katze | alt",
    "Wo | Kennwort | Notiz\ngmx.test | ?\nBahn | ? | alt",
  ],
  [
    "list.py",
    "('Seite', 'Login', 'Kennwort')\n('gmx.test', 'anna', 'sonne')",
    "('Seite', 'Login', 'Kennwort')\n('gmx.test', 'anna', '?')",
  ],
  // As people note them, with no word that says what it is.
  [
    "a.txt",
    "النت البنكي: Sami@1975shop\nالرقم السري للفيزا: ٧٣٩٢\nالخزنة ٤٤١٩٢٠\nSteam - gordon.freeman98(neu)\nCarte bleue : 8046",
    "النت البنكي: ?\nالرقم السري للفيزا: ?\nالخزنة ?\nSteam - ?(neu)\nCarte bleue : ?",
  ],
  [
    "a.docx",
    "| البطاقة | الرمز |\n| فيزا | ٨٨١٢ |\n| بنك | ليلى١٩٩٠ |",
    "| البطاقة | الرمز |\n| فيزا | ? |\n| بنك | ? |",
  ],
  ["grep --color", "gmx: \x1b[31mMondsee-88\x1b[0m", "gmx: \x1b[31m?\x1b[0m"],
  ["密码.txt", "工行网银：Icbc#5566\n微信 - sonne", "工行网银：?\n微信 - ?"],
  ["router.pdf", "WLAN-Schlüssel (WPA2)\n3829 1746 5029\nMit Gruß", "WLAN-Schlüssel (WPA2)\n?\nMit Gruß"],
  ["list.txt", "Netflix\nkai@gmx.test\nMondsee2019", "Netflix\nkai@gmx.test\n?"],
  [
    "a.eml",
    "das neue Passwort für den Drucker lautet Sommer#26, der Türcode 2468",
    "das neue Passwort für den Drucker lautet ?, der Türcode ?",
  ],
  ["a.eml", "das WLAN-Passwort ist sonnenblume.", "das WLAN-Passwort ist ?."],
  ["a.md", "الرقم السري للبطاقة 4821\nclave wifi casa Luna4455", "الرقم السري للبطاقة ?\nclave wifi casa ?"],
  ["a.md", "Steam   kberg   Drachenfels88\nbeamer: 4Jx9Qp", "Steam   kberg   ?\nbeamer: ?"],
  [
    "a.py",
    `def send(to):\n  x = Client(to, 'Hafen77', token='${KEY}')\n  # pw ist mondsee\n  return run(x)`,
    "def send(to):\n  x = Client(to, '?', token='?')\n  # pw ist ?\n  return run(x)",
  ],
  [
    "mail",
    "The door code of the hall is 7350, the alarm code 4410, and lunch is at 12.\nGate 3, code 7355, is open from 7.",
    "The door code of the hall is ?, the alarm code ?, and lunch is at 12.\nGate 3, code ?, is open from 7.",
  ],
  [
    "mail",
    "Ihr Code zum Zurücksetzen lautet 739 204. Er gilt 48 Stunden.\nPIN: 7 3 9 1\nTAN 118 902\nSicherheitscode: 55-81-20\nPasswort: Amsel Drossel Fink",
    "Ihr Code zum Zurücksetzen lautet ?. Er gilt 48 Stunden.\nPIN: ?\nTAN ?\nSicherheitscode: ?\nPasswort: ?",
  ],
  ["a.xlsx", "| Karte | PIN |\n| Visa | 48 21 |", "| Karte | PIN |\n| Visa | ? |"],
  ["mail", "门禁码是4410，保险箱密码是9921。", "门禁码是?，保险箱密码是?。"],
  [
    "mail",
    '{"ok":true,"text":"The password is winter.","size":4821}',
    '{"ok":true,"text":"The password is ?.","size":4821}',
  ],
  [
    "a.csv",
    "الموقع,اسم المستخدم,الباسورد\nجيميل,alnoor,zamalek\nفيسبوك,alnoor,ahlawy",
    "الموقع,اسم المستخدم,الباسورد\nجيميل,alnoor,?\nفيسبوك,alnoor,?",
  ],
  ["a.csv", "site,password\ngmail,winter", "site,password\ngmail,?"],
  [
    "a.xlsx",
    "| Wohnung | Türcode |\n| 1 | 4410 |\n| 2 | 4410 |\n| 3 | 4410 |\n| 4 | 73021 |",
    "| Wohnung | Türcode |\n| 1 | ? |\n| 2 | ? |\n| 3 | ? |\n| 4 | ? |",
  ],
  [
    "pin.txt; ls",
    "Segel42!\n-rw-r--r-- 1 kai kai 40 Dec 29 04:13 a",
    "?\n-rw-r--r-- 1 kai kai 40 Dec 29 04:13 a",
  ],
  // Nothing names it, but an account stands before it.
  [
    "a.txt",
    "gmail / kai@gmx.test / mondsee\n| جيميل | alnoor.tanta | zamalek |",
    "gmail / kai@gmx.test / ?\n| جيميل | alnoor.tanta | ? |",
  ],
  ["Passwörter.csv", "gmx;SONNE\nbahn;MOND7XQ\nshop;KATZE\nfoto;REGEN", "gmx;?\nbahn;?\nshop;?\nfoto;?"],
  ["a.md", "WLAN-Passwort:\nwinter", "WLAN-Passwort:\n?"],
  // As Markdown, letters and chats write it.
  [
    "a.docx",
    "- **Passwort:** winter\n- **Passwort**: `winter`\nPasswort (neu): winter\nKennwort „winter“\nGast (Passwort: winter) ab Mai",
    "- **Passwort:** ?\n- **Passwort**: `?`\nPasswort (neu): ?\nKennwort „?“\nGast (Passwort: ?) ab Mai",
  ],
  ["a.txt", "Password: my cat is fat\n密码 abc123456\nDigicode A4512", "Password: ?\n密码 ?\nDigicode ?"],
  [
    "a.json",
    '[\n{\n"note": "das Passwort ist winter",\n"id": 1\n},\n{\n"id": 2\n}\n]',
    '[\n{\n"note": "das Passwort ist ?",\n"id": 1\n},\n{\n"id": 2\n}\n]',
  ],
  ["a.txt", "Alarm: 4711, Tresor: 8830", "Alarm: ?, Tresor: ?"],
  ["set_cells a.xlsx", '"S!A2": "A: Visa | B: 2 | C: 4821"', '"S!A2": "A: Visa | B: 2 | C: ?"'],
  ["a.txt", "Garage - 4711\nTor 2580", "Garage - ?\nTor ?"],
  ["Codes.txt", "Garage 4711\nTor 2580", "Garage ?\nTor ?"],
  ["letter.docx", "Unit 4, Yard 2 | Gas Safe 514 882", "Unit 4, Yard 2 | Gas Safe ?"],
  // Years and pairs of digits open doors and safes too.
  [
    "a.txt",
    "Haustür: 1968\nTresor: 22-08-51\nSafe Büro 34/12/88\nKeller Hansator 1912\nKoffer 0-7-3\nSpind: 4 7 1 1\nRad 512\nSafe: 48213",
    "Haustür: ?\nTresor: ?\nSafe Büro ?\nKeller Hansator ?\nKoffer ?\nSpind: ?\nRad ?\nSafe: ?",
  ],
  ["a.txt", "Kombination Tresor: links 34, rechts 12, links 88", "Kombination Tresor: ?"],
  // In words, as people tell each other how to open a safe or to switch off an alarm.
  [
    "a.txt",
    "Tresor\n- links 41\n- rechts 17\n\nSafe: zweimal links bis 30. Dann rechts bis 12. Anna weiß es auch.",
    "Tresor\n- ?\n- ?\n\nSafe: ?. Anna weiß es auch.",
  ],
  [
    "a.txt",
    "Tresor: links einundvierzig, rechts siebzehn\n保险箱：左四十一，右十七\nCoffre : gauche vingt, droite douze",
    "Tresor: ?\n保险箱：?\nCoffre : ?",
  ],
  ["Tresor.txt", "links 41, rechts 17, links 63", "?"],
  [
    "a.txt",
    "alarm panel: hold star, then 4, 4, 1, 9\nThe alarm in the hall is off when you hold the star and type 4-4-1-9 there.",
    "alarm panel: ?\nThe alarm in the hall is off when you hold the star and type ? there.",
  ],
  [
    "a.xlsx",
    "| Coffre | gauche 41, droite 17 | Anna |\n保险箱：左转41，右转17\nالخزنة: يمين ٤١ ثم يسار ١٧",
    "| Coffre | ? | Anna |\n保险箱：?\nالخزنة: ?",
  ],
  [
    "a.txt",
    "لإطفاء الإنذار اضغط النجمة ثم 4 ثم 4 ثم 1 ثم 9\nجهاز الإنذار: 4 ثم 4 ثم 1\nالإنذار: 4419",
    "لإطفاء الإنذار ?\nجهاز الإنذار: ?\nالإنذار: ?",
  ],
  ["a.txt", "Alarm: 4419, Tresor: links 41, rechts 17", "Alarm: ?, Tresor: ?"],
  ["a.txt", "Backup codes\n1234 5678\n9876 5432", "Backup codes\n?\n?"],
  ["a.txt", `BitLocker: ${Array(8).fill("482913").join("-")}`, "BitLocker: ?"],
  ["a.md", "Recovery codes\nAB12-CD34\nEF56-GH78\nABCD-1234", "Recovery codes\n?\n?\n?"],
  // In capitals and digits, as issued numbers are.
  [
    "a.txt",
    "Router: 40827F1C93A2\nGast: HAFEN77SEGEL\nGeheimnummer: 471188\nTresor Nr. 4711\n安全代码: 482913",
    "Router: ?\nGast: ?\nGeheimnummer: ?\nTresor Nr. ?\n安全代码: ?",
  ],
  [
    "a.ts",
    `send(\n  url,\n  { headers: { Authorization: \`Bearer ${KEY}\` } },\n);`,
    "send(\n  url,\n  { headers: { Authorization: `Bearer ?` } },\n);",
  ],
  [
    "a.xlsx",
    "| Eingang | Digicode |\n| Nord | A4512 |\n| Ost | A0934 |\n| Süd | A7721 |",
    "| Eingang | Digicode |\n| Nord | ? |\n| Ost | ? |\n| Süd | ? |",
  ],
  // Numbers of three digits open lockers and bikes.
  [
    "settings.py",
    'SECRET_KEY = "insecure-8#k2v9$x1m"\nALARM_CODE = 4410\nLOCKER_CODE = 512\nDOOR = {"pin": 482, "code": 735}',
    'SECRET_KEY = "?"\nALARM_CODE = ?\nLOCKER_CODE = ?\nDOOR = {"pin": ?, "code": ?}',
  ],
  [
    "letter.docx",
    "The PIN of your card is 4821.\nThe key box opens with the code 7350, the bike lock with 512.",
    "The PIN of your card is ?.\nThe key box opens with the code ?, the bike lock with ?.",
  ],
  [
    "App.java",
    'import com.acme.shop2.Db;\nclass App {\n  static final int PIN = 4821;\n  Db db = new Db("shop", "Mondsee2019");\n}',
    'import com.acme.shop2.Db;\nclass App {\n  static final int PIN = ?;\n  Db db = new Db("shop", "?");\n}',
  ],
  [
    "main.go",
    `import "example.test/shop2"\nconst apiToken = "x7k2p9qm4tB8"\nconst wallet = "0x${KEY}${KEY}"\nfunc main() {\n}`,
    'import "example.test/shop2"\nconst apiToken = "?"\nconst wallet = "?"\nfunc main() {\n}',
  ],
  [
    "git commit",
    "[main 4e2f1c9] Safe: left 41, right 17\n 1 file changed, 2 insertions(+)",
    "[main 4e2f1c9] Safe: ?\n 1 file changed, 2 insertions(+)",
  ],
  [
    "app.log",
    "status code 502 for user=kai, token=x7k2p9qm4tB8\nreset code 739204 sent, exit code: 4410",
    "status code 502 for user=kai, token=?\nreset code ? sent, exit code: ?",
  ],
  // Beside what may be a key, a year in a sentence stays one.
  [
    "judgment.docx",
    "Mrs Tarrant let the ground floor of 9 Mill Lane, Hexton to Mr Lowick from 2019.\nTarrant v Lowick – K3HX0417\nCellar 1912",
    "Mrs Tarrant let the ground floor of 9 Mill Lane, Hexton to Mr Lowick from 2019.\nTarrant v Lowick – ?\nCellar ?",
  ],
  ["a.txt", "UID:kai,PW:Segel42!", "UID:kai,PW:?"],
  [
    "invite.ics",
    "BEGIN:VEVENT\nUID:6d25f46c-4768-4561-9c4f-447a9a074fb7\nDESCRIPTION:Call with passcode 482913",
    "BEGIN:VEVENT\nUID:6d25f46c-4768-4561-9c4f-447a9a074fb7\nDESCRIPTION:Call with passcode ?",
  ],
  ["a.txt", "witch collapse practice feed shame open despair creek road again ice least", "?"],
])("raises what could open something in %s", (source, text, hidden) => {
  expect(hide(source, text)).toBe(hidden);
});

it.each([
  ...[
    "Email password",
    "Passwörter",
    "mot de passe",
    "Contraseña",
    "senha",
    "wachtwoord",
    "Lösenord",
    "adgangskode",
  ],
  ...[
    "Salasana",
    "Hasło",
    "heslo",
    "Jelszó",
    "Parolă",
    "Пароль от почты",
    "Κωδικός πρόσβασης",
    "Şifrem",
    "Şifrə",
    "סיסמא",
  ],
  ...[
    "باسورد الايميل",
    "كلمه السر",
    "كلمة سر الايميل",
    "الرقم السرى",
    "الباس",
    "رمز عبور",
    "پسورد",
    "पासवर्ड",
  ],
  ...["รหัสผ่าน", "Mật khẩu", "mat khau", "Kata sandi", "パスワード", "비밀번호", "비번", "密碼", "WiFi密码"],
])("raises a plain word that is called %s", (name) => {
  expect(hide("a.txt", `${name}: zamalek`)).toBe(`${name}: ?`);
});

it.each([
  [
    "log",
    "社保名单.csv 1142 字节\n身份证号码：510104198001011234\n3 IMG_4022 (1).JPG\n| Hannah | 1831 |\nabt 1824",
  ],
  ["ls -l", "total 4816\n-rw-r--r-- 1 kai kai 4096 Dec 29 04:13 a.txt"],
  ["a.docx", "نخدمكم منذ ١٩٨٧\nمبيعات ديسمبر ٢٠٢٦"],
  [
    "recalc a.xlsx",
    '{"formulasFilledDown":["December!G417:G419"],"cell":"Konten!C2"}\n=\'Kasse 2026\'!E1+B2-B1',
  ],
  [
    "Lieferanten.csv",
    "Metro;IE29AIBK93115212345678;K-3642B212\nHaas;NL91ABNA0417164300;K-1194C031\nOtt;DE1;K-8813A770",
  ],
  ["a.xlsx", "| Tea | 2100 |\n| Coffee | 5662 |\n| Sugar | 312.5 |"],
  ["预算.xlsx", "| 请柬 | 6.8 | 150 | =B2*C2 |\n| 合计 |  |  | =SUM(D2:D2) |\n| 总预算 |  |  | 280000 |"],
  ["stock.py", "E4 =C4-D4\nF4 =MAX(0,G4-$C4-D4)"],
  [
    "Bank details.pdf",
    "| Employee | Sort code | Account number |\n| Tom | 20-45-11 | 31926819 |\n| Ann | 40-11-62 | 58201937 |",
  ],
  [
    "git pull --autostash",
    "Your changes are safe in the stash.\nstash@{0}: autostash\n+- Day: the harbour desk, extension 2217",
  ],
  [
    "set_cells 每天营业额.xlsx",
    '"1月!A10": "A: 12.9 | B: 1366 | C: 441 | D: 421",\n"1月!A32": "A: 12.31 | B: 1697 | C: 547 | D: 495 | E: 6570"',
  ],
  [
    "compare.py a.xlsx b.xlsx",
    "Assumptions!B3: 6.9   ->   7.1\nMonths!G8: =B8*P_Single+C8*P_Day → 211946.5   ->   221946.5\nMonths!E12: (empty)   ->   905",
  ],
  ["a.xlsx", "| شاي | ٢١٠٠ |\n| بن | ٥٦٦٢ |\n| سكر | ٣١٢٫٥ |"],
  ["a.xlsx", "| Item code | Name |\n| 1001 | Rice |\n| 1003 | Oil |\n| 1002 | Tea |\n| 1004 | Salt |"],
  ["mv", "renamed '/home/a/Tovix Workbench/2027年1月.docx', /home/a/Tovix Workbench/2. Mahnung.pdf"],
  [
    "git pull",
    "Updating 2764698..4f67a41\n create mode 100644 test/export.test.ts\nindex 8d0009a,b3d0c94..0000000",
  ],
  ["md5sum *", `${KEY}  image.png`],
  ["time", "real\t0m10.278s"],
  [
    "head *.csv",
    "Logger;Brenfeld;SN 4471\nZeitpunkt;CC_10cm;CC_30cm;Temp °C\n01.03.2025 00:01;36,11;37,23;12,0\nPlot CC? cover(?) % worms/m2 penetr. MPa",
  ],
  ["git diff", "+    parcelrate 12 --to FR --size 60x40x40\n+A box of 60x40x12.5cm"],
  [
    "t-test.py",
    "late     9.1\nName: n, dtype: float64\nTtestResult(statistic=np.float64(-2.8284), pvalue=np.float64(5.69e-05), df=np.int64(14))\nsince np.datetime64('2026-05-01')\nمبخرة1.250",
  ],
  [
    "mail",
    '{"size":6662,"contentType":"message/rfc822","messageId":"<ht1@x>"}\nDTSTART;TZID=Europe/Stockholm:20270107T140000',
  ],
  [".env", "ZONE=Europe/Berlin\nTOKEN=\nSECRET=$VAULT_SECRET\nKEY_PATH=~/a1/key2.pem"],
  ["ci.yml", "password: '{{ vault.deploy_2 }}'\ntoken: {{ secrets.TOKEN }}"],
  ["表单.md", "密码：请输入8位以上\n| 密码 | 默认为八位 |"],
  [
    "client.ts",
    "async function login2(user) {\n  const token = await refreshToken2(user.token2);\n  let password: string;\n}",
  ],
  ["package-lock.json", `"integrity": "sha512-${KEY}${KEY}==", "b",\n"a-1.2.3.tgz"`],
  [
    "a.eml",
    `Von: kai@firma.test\n\nAngebot A-2026/17, Konto DE89 3704 0044 0532 0130 00\n<a href="https://shop.test/off?token=${KEY}">`,
  ],
  // Papers, with the numbers of firms, goods, parcels, bookings and places.
  [
    "发票.pdf",
    "发票代码：033002100211\n发票号码：18273645\n校验码：71284 09347 55120 98364\n纳税人识别号：91440300MA5DQ1AX2T\n行业代码 5173\n邮政编码：310052",
  ],
  ["发票.jpg", "增值税专用发票 发票代码 3300212130 发票号码 04558812 开票日期 2026年12月09日"],
  [
    "order.pdf",
    "Order number: 481923\nTracking: 1Z999AA10123456784\nBooking reference: K7QX2M\nItem code Description Qty Price Total\nOAKW40 Oak worktop 2 92.00 184.00",
  ],
  ["Auszug.pdf", "Gläubiger-ID DE98ZZZ09999999999\nKundenreferenz 8812A44F190\nKundennummer: 104820"],
  ["فاتورة.pdf", "رقم الطلب: 48219384\nرقم التتبع: ARX400123987SA\nالرياض الرمز البريدي 12214"],
  [
    "git diff",
    "+import sqlite3\n+# SPDX-License-Identifier: AGPL-3.0-or-later\n+    con = sqlite3.connect(db)\n+    items.sort(key=lambda i: i.worth)\n+    top([Item('bolt', worth=100)])",
  ],
  [
    "a.py",
    "def run(x):\n    try:\n        go(x)\n    except Gone:\n        pass\n    else:\n        end(x)\n",
  ],
  [
    "book.docx",
    "In 1807 snow closed the pass for 140 days. Whoever crossed the pass, in 1822, paid 12 kr.\n[The French in the Pass.docx has 265 words]",
  ],
  ["invoice.pdf", "Rechnung RE-2026-0815\nKundennummer: 10482\nUSt-IdNr. DE123456789\nBetrag 1.249,50 EUR"],
  [
    "git log",
    `commit ${KEY}\nAuthor: Kai <kai@firma.test>\n  Ask for the password: it was forgotten (#1234)`,
  ],
  ["curl -i", "HTTP/1.1 200 OK\nServer: Werkzeug/3.1.8 Python/3.11.7"],
  ["curl", String.raw`{"cents":650,"text":"\u20ac 6,50","city":"\u4f60\u597d"}`],
  [
    "job_logs",
    String.raw`2026-12-31 02:04:59 INFO \u001b[33mPress CTRL+C\u001b[0m\n  File \"/srv/flask/app.py\", line 1511, in wsgi_app\n    rv = self.handle(e)\n  File \"/srv/api/members.py\", line 13, in create\n    return jsonify(repo.add(g.con, data[\"name\"])), 201`,
  ],
  ["npm test", " ✓ src/login.test.ts (12 tests) 340ms\n Duration 1.24s"],
  [
    "plan.xlsx",
    "## Sheet1\n| Schraube | ART-77120-B | 1200 | 2400 |\n| Miete | 1.240,00 | 12.03.2026 | 2026 |",
  ],
  ["schedules", '{"taskId":"6d25f46c-4768-4561-9c4f-447a9a074fb7","prompt":"Remind the user: call"}'],
  ["a.json", '{"user":{"name":"kai","hasPassword":true}}'],
  ["mail", '{"subject":"WLAN","text":"Hallo"}'],
  ["a.eml", "Subject: Re: =?utf-8?q?M=C3=A4ngelanzeige?=\nContent-Type: text/plain; charset=iso-8859-1"],
  [
    "a.xlsx",
    "## Sheet: 1200 Bank\n| Porto | 20 | 24 | =B2+C2 | =D2/D$6 | #DIV/0! |\n## Headers and footers\nWLAN",
  ],
  [
    "a.xlsx",
    "| Kunde | BIC |\n| Jürgensen | FOEBDE21XXX |\n| Seeblick | NOLADE21NOS |\n| Petersen | GENODEF1FLB |\nIBAN PL61 1090 1014 0000 0712 1981 2874",
  ],
  ["试卷.docx", "A．0～42℃\tB．35～42℃\n起床，今天去京都！MU515 浦东"],
  ["invoice.docx", "Date: 15/11/26\nDue: 01/12/26"],
  ["sales.csv", "日期,产品编码,数量\n03/16,P1009,8\n03/17,P1014,38\n03/18,P1002,11"],
  [
    "grep -n -A2 heat a.txt",
    "86:heat\n87-Waves and mortality\n88-among adults\n--\n120-Age 75\n121:heatwave",
  ],
  ["pytest", "FAILED tests/test_main.py::test_since[since1-ERROR 1] at 0x7fc6b36e4ad0>"],
  ["a.pdf", "Species 2019 2020 2021\nLapwing 12 9 17.5"],
  [
    "a.md",
    "200 g Mehl, 3 Eier, 20 min bei 180 Grad\nDann links 200 m, rechts 50 m\nBankdrücken 3 x 12, 60 kg\nDer Alarm geht um 7:30 Uhr.",
  ],
  // A formal notice, which is called as an alarm is.
  [
    "عقد.docx",
    "إذا تأخر عن دفع القسط المبين في المادة (4) أكثر من ثلاثين يوماً من إنذاره جاز فسخ العقد.\nبالإشارة إلى الإنذار المؤرخ في 22/12/2026 نطالبكم بدفع 780 ديناراً خلال 7 أيام.",
  ],
  ["notes.md", "We travel in winter. Reset your password by mail."],
  // A developer's day.
  [
    "test_orders.py",
    "from kettle.legacy.utils2 import euro, slug\n\ndef test_order(client):\n    assert client.get('/').status_code == 201\n    assert int(x * 100) == 390",
  ],
  [
    "git commit",
    "[main 4e2f1c9] Make the backup safe while the shop runs\n scripts/backup.sh | 13 +++++--------\n 3 files changed, 9 insertions(+), 14 deletions(-)",
  ],
  [
    "node --test",
    "    4900 !== 4950\n  code: 'ERR_ASSERTION'\n  expected: 4950\n  actual: 4900\n  operator: 'strictEqual'",
  ],
  [
    "docker logs",
    'GET /api 400 {"error":{"code":400}}\nprovider answered with status code 502\nworker exited with code 137',
  ],
  ["style.css", "body { font: 15px/1.5 system-ui; margin: 0 }\nh1 { font: 1.5rem/1.2em Inter }"],
  ["codes.py", "    code = base64.b32encode(raw)"],
  ["state.py", "def run(x):\n    return f(x)\nclass State:\n    RUNNING = 'running'\n    go(x)"],
  ["door.html", "<td>{{ e.code|lower }}</td>\n<td>{{ order.total | money }}</td>\n{% if e.name|lower %}"],
  ["ci.yml", "steps:\n  - uses: actions/checkout@v4\n  - uses: actions/setup-python@v5"],
  [
    "guests.xlsx",
    "| Rob | rob.quill@example.test | paid cash |\n| Eva | eva.ott@example.test | came late |\neva@kulturhaus.test  true true",
  ],
  ["mysql", "ERROR: Access denied for user 'shop'@'localhost' (using password: YES)"],
  ["Makefile", "test:\n\t@python3 -m unittest -q\nfmt:\n\t-@python3 scripts/fmt.py"],
  ["git submodule status", "+92d7e41 tides (92d7e41)"],
  ["failover.md", "2. Move the address with `scripts/move-address.sh quay-2`."],
  [
    "set_cells trip.xlsx",
    // With a picture, as one long word: places are not sought from each of its letters on.
    JSON.stringify([
      Object.fromEntries([...Array(5000)].map((_, row) => [`Space Centre!C${row + 4}`, 17])),
      "A".repeat(1_000_000),
    ]),
  ],
  ["认证结果.xls", "增值税发票勾选认证结果通知书 所属期：202612\n纳税人名称：恒筑装饰"],
  // What the application tells of the model's own command.
  [
    "yarn",
    "[exit code 1: cat yarn.lock | head -3]\nDone.\n[exit code 0: printf '待签/%s\\n7 Türcode: 4410']",
  ],
  [
    "ls",
    "version-vault.git\n\n.tovix-work/render:\n4ccb2618\n3eeeb9eb\npackage-lock.json\nyarn.lock\nPart 3 of 12, 4 left\n.~lock.a.xlsx#\nPart 5 of 12",
  ],
  [
    "Price list.xlsx",
    "| Code | Item | Cost |\n| --- | --- | --- |\n| OAK-W | Oak worktop 40mm | 92 |\n| DR-SH | Door 500x720 | 48 |\n| DR-SH6 | Door 600x720 | 54 |\n| CARC | Carcass | 71 |\n| INT-OAK | Oak door 762 | 96 |",
  ],
  [
    "报价.pdf",
    "无水乙醇 500mL×6 瓶\nNi(NO3)2·6H2O 500g\n频率范围 10 µHz–100 kHz\n10mV/s-100 mV/s, 220V/50Hz, 10kΩ±5%, 2x16GB",
  ],
  ["exceljs", '[{"sqref":"C10:C400","offers":"Costs!$A$3:$A$10"}]'],
  ["stock.csv", "EDTA,C₁₀H₁₄N₂Na₂O₈·2H₂O,500 g\nNatriumphosphat,Na2HPO4·12H2O,1 kg\nIndikator,C20H14O4,25 g"],
  [
    "file *.txt",
    "顾客.txt: Unicode text, UTF-8 text\n单词.txt: Unicode text, UTF-8 text, with very long lines (1234)",
  ],
  ["set_cells 预算.xlsx", '"formulasEndingAbove": {\n    "预算!C12": "=C3+C4+C5+C6+C10"\n}'],
  ["馆藏.csv", "条码,书名,馆\nLA310012,理财笔记,滨河\nDT020001,太空入门,"],
  ["stock.xlsx", "| Barcode | Title | Place |\n| LA3100 | Tides | A |\n| DT9921 | Dunes | B |"],
  [
    "invite.ics; ann.vcf",
    "UID:6d25f46c-4768-4561-9c4f-447a9a074fb7\nATTENDEE;CUTYPE=INDIVIDUAL;PARTSTAT=NEEDS-ACTION;RSVP=\n TRUE;X-NUM-GUESTS=0:mailto:ann@gmx.test\nTEL;TYPE=CELL:+491701234567",
  ],
  ["图.csv", "编号,内容\nIMG_4410,狐狸\nDSC_0012,面包\nIMG_20270102_143005,麦田"],
])("raises nothing in %s", (source, text) => {
  expect(hide(source, text)).toBe(text);
});

const CODE = `${"  run(a);\n".repeat(12)}`;
const NOTES = [
  ["SESSION_SECRET=", "hR7-kai-2026"],
  ["SECRET_KEY=", "keyboardcat"],
  ["  password: ", "winter"],
  ["Router: ", "Mondsee-88"],
];

it.each([
  ["a diff", (line: string) => `+${line}`],
  ["grep", (line: string) => `srv/.env.hall:12:${line}`],
  ["grep -C", (line: string) => `srv/.env.hall-12-${line}`],
  ["cat -n", (line: string) => `    12\t${line}`],
  ["a quote", (line: string) => `> > ${line}`],
  ["a list", (line: string) => `- \`${line}\``],
  ["a table", (line: string) => `| hall | ${line} |`],
  ["a log", (line: string) => `2026-12-31T02:04:59.123Z INFO ${line}`],
  ["a record", (line: string) => JSON.stringify({ output: `${CODE}12\t${line}` })],
])("raises beside code what a line sets, also in %s", (_, print) => {
  for (const [name, value] of NOTES)
    expect(hide("a", CODE + print(`${name}${value}`))).toBe(CODE + print(`${name}?`));
});

it("reads notes and tables in a diff as they are in their files", () => {
  const diffOf = (file: string, text: string) =>
    `diff --git a/${file} b/${file}\n+++ b/${file}\n@@ -1 +1,9 @@\n${text.replace(/^(?=.)/gm, "+")}`;
  const diff = (notes: string, table: string) =>
    diffOf("a.ts", CODE) + diffOf("hall.md", notes) + diffOf("b.csv", table) + diffOf("b.ts", CODE);
  expect(
    hide(
      "git diff",
      diff("The scanner's password is winter\nPIN:\n4821\n", "site,user,password\ngmail,ann,starfish\n"),
    ),
  ).toBe(diff("The scanner's password is ?\nPIN:\n?\n", "site,user,password\ngmail,ann,?\n"));
});

it.each([
  ["several records", '{"ok":true}\n{"ok":true}\n{"ok":true}\n{"ok":true}\n'],
  ["a program", "const a = [];\nfor (const b of c) {\n  a.push(b);\n}\nshow(a);\n"],
])("reads notes below %s as it does alone", (_what, printed) => {
  const note = "Emptied on Fridays.\n\nBin store door code 8846. Back gate code 2291.";
  const hidden = "Emptied on Fridays.\n\nBin store door code ?. Back gate code ?.";
  expect(hide("x", printed + note)).toBe(printed + hidden);
});

it("raises nothing in the guides that come with the application", () => {
  const guides = readdirSync("resources", { recursive: true, encoding: "utf8" }).filter((file) =>
    file.endsWith(".md"),
  );
  for (const guide of guides) {
    const text = readFileSync(`resources/${guide}`, "utf8");
    expect(hide(guide, text)).toBe(text);
  }
  expect(guides).not.toEqual([]);
});
