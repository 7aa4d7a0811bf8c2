import { type ReactNode, useEffect, useState } from "react";
import { Button } from "../../ui/button.tsx";
import { DescriptionText } from "../layout/texts.tsx";
import { DetailBlock } from "./history-detail-card.tsx";

/** Bytes get an address when they are first shown, and keep it until their request is left. */
function useMediaAddress(bytes: Uint8Array<ArrayBuffer> | null, type: string, isShown: boolean) {
  const [address, setAddress] = useState("");
  const isMissing = isShown && !address;
  useEffect(() => {
    if (isMissing && bytes) setAddress(URL.createObjectURL(new Blob([bytes], { type })));
  }, [isMissing, bytes, type]);
  useEffect(() => () => URL.revokeObjectURL(address), [address]);
  return address;
}

interface StoredMediaProps {
  name: "audio" | "screenshot";
  /** Undefined while they are on their way. */
  bytes: Uint8Array<ArrayBuffer> | null | undefined;
  sizeBytes: number | null;
  type: string;
  actions?: ReactNode;
  /** Draws what has this address. */
  children: (address: string) => ReactNode;
}

/** A recording or a picture, which weighs nothing until it is shown. */
export function StoredMedia({ name, bytes, sizeBytes, type, actions, children }: StoredMediaProps) {
  const [isShown, setShown] = useState(false);
  const address = useMediaAddress(bytes ?? null, type, isShown);
  const size = (bytes === undefined ? sizeBytes : bytes?.length) ?? 0;
  const title = name === "audio" ? "Audio" : "Screenshot";
  if (size === 0) {
    return (
      <DetailBlock title={title}>
        <DescriptionText>{`No ${name} stored.`}</DescriptionText>
      </DetailBlock>
    );
  }
  const kilobytes = Math.round(size / 1024).toLocaleString();
  return (
    <DetailBlock full title={title}>
      <div className="flex flex-wrap gap-2">
        <Button
          variant="outline"
          size="sm"
          aria-expanded={isShown}
          onClick={() => setShown(!isShown)}
        >
          {`${isShown ? "Hide" : "Show"} ${name} (${kilobytes} KB)`}
        </Button>
        {actions}
      </div>
      {isShown && (
        <div className="mt-3">
          {address ? children(address) : <DescriptionText>{`Loading ${name}...`}</DescriptionText>}
        </div>
      )}
    </DetailBlock>
  );
}
