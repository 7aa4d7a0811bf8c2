/** One line of the comparison: what was measured, beside what it is held against in the same run. */
export interface Row {
  what: string;
  unit: "ms" | "%" | "MB" | "/s" | "samples" | "words";
  values: readonly number[];
  target?: string;
  against?: string;
  againstValues?: readonly number[];
}

const HEAD = ["", "median", "95th", "target", "compared with", "median", "95th", "runs"];
const TEXT_COLUMNS = [0, 3, 4];

function quantile(values: readonly number[], part: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(part * sorted.length))] ?? Number.NaN;
}

const median = (values: readonly number[]): number => quantile(values, 0.5);

function show(value: number, unit: Row["unit"]): string {
  if (Number.isNaN(value)) return "–";
  return `${value.toFixed(unit === "%" ? 2 : 0)} ${unit}`;
}

const showBoth = (values: readonly number[], unit: Row["unit"]): [string, string] => [
  show(median(values), unit),
  values.length > 1 ? show(quantile(values, 0.95), unit) : "",
];

export function formatTable(rows: readonly Row[]): string {
  const cells = rows.map(
    ({ what, unit, values, target = "", against = "", againstValues = [] }) => [
      what,
      ...showBoth(values, unit),
      target,
      against,
      ...(against ? showBoth(againstValues, unit) : ["", ""]),
      String(values.length),
    ],
  );
  const lines = [HEAD, ...cells];
  const widths = HEAD.map((_, column) =>
    Math.max(...lines.map((line) => line[column]?.length ?? 0)),
  );
  return lines
    .map((line) =>
      line
        .map((cell, column) =>
          TEXT_COLUMNS.includes(column)
            ? cell.padEnd(widths[column] ?? 0)
            : cell.padStart(widths[column] ?? 0),
        )
        .join("  ")
        .trimEnd(),
    )
    .join("\n");
}
