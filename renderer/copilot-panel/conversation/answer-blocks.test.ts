import { expect, it } from "vitest";
import { splitIntoBlocks } from "./answer-blocks.ts";

it("gives each block the addresses that it names, and no others", () => {
  const answer = `See [the
page][Our  Page] and [2].

- [x] nothing named here
- [our page]

\`[2]\` and [the second][2]

[our page]: https://example.com/page "Title"
[2]: https://example.com/2
[2]: https://example.com/late
[3]: https://example.com/3`;
  const [page, second] = [
    '[our page]: https://example.com/page "Title"',
    "[2]: https://example.com/2",
  ];
  expect(splitIntoBlocks(answer)).toEqual([
    `See [the\npage][Our  Page] and [2].\n\n${page}\n${second}`,
    `- [x] nothing named here\n- [our page]\n\n${page}`,
    `\`[2]\` and [the second][2]\n\n${second}`,
  ]);
});
