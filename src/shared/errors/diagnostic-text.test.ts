import { describe, expect, it } from "vitest";
import { sanitizeDiagnosticText } from "./diagnostic-text.ts";

describe("sanitizeDiagnosticText", () => {
  const webToken = `eyJ${"a".repeat(12)}.${"b".repeat(12)}.${"c".repeat(12)}`;

  it.each([
    ["sent Bearer  abc.DEF-1= twice", "sent Bearer [redacted] twice"],
    ["Authorization: Bearer abc, status 500", "Authorization: [redacted], status 500"],
    [`got ${webToken}!`, "got [redacted token]!"],
    ["shot data:image/png;base64,iVBORw0KGgo= end", "shot [redacted media] end"],
    ["a <transcript lang=en>my\nPIN</TOKEN> b", "a [redacted content] b"],
    ['{"transcript":"hello","code":5}', '{"transcript":"[redacted],"code":5}'],
    ["accessToken=abc\nstatus=500", "accessToken=[redacted] status=500"],
    // Commas, braces and line breaks inside what was said do not end it.
    [
      '{"transcript":"Dear \\"Anna\\", my PIN is 4711","code":5}',
      '{"transcript":"[redacted],"code":5}',
    ],
    ['{"transcript":{"text":"Dear Anna, my PIN is 4711"}}', '{"transcript":[redacted]}}'],
    [
      '{"transcript":{\n "language":"en",\n "words":[{"text":"PIN"},{"text":"4711"}]},"code":5}',
      '{"transcript":[redacted]},"code":5}',
    ],
    ['500 {"transcript":"Dear Anna, my PI', '500 {"transcript":"[redacted]'],
    ["500 <transcript>Dear Anna, my PI", "500 [redacted content]"],
    ['<transcript note="a < b">my PIN</transcript>', "[redacted content]"],
    [`x-eyJ-${webToken}, eyJ.${webToken}`, "x-[redacted token], eyJ.[redacted token]"],
    ["data:image/svg%2Bxml;base64,PHN2Zz4=", "[redacted media]"],
  ])("turns %j into %j", (text, expected) => {
    expect(sanitizeDiagnosticText(text)).toBe(expected);
  });

  it("is done at once with a text that begins a secret a hundred thousand times", () => {
    for (const beginning of ["<token>", "<token ", "eyJ-", "eyJaaaaaaa-", "data:image/", "Bearer "])
      sanitizeDiagnosticText(beginning.repeat(100_000));
  });

  it("answers one line of at most 700 characters", () => {
    const text = sanitizeDiagnosticText("ab\u0007\r\n\u2003c ".repeat(1000));
    expect(text).toHaveLength(700);
    expect(text).toMatch(/^(?:ab c )+/);
  });
});
