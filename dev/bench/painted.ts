/** For a page: when the frame was drawn in which `condition` first held, as a clock that all processes share. */
export const whenPainted = (condition: string): string => `new Promise((resolve) => {
  const look = () => {
    if (!(${condition})) return;
    observer.disconnect();
    document.removeEventListener("visibilitychange", look);
    // A message posted from a frame's callback arrives once that frame has been drawn.
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => resolve(Date.now());
    requestAnimationFrame(() => port2.postMessage(0));
  };
  const observer = new MutationObserver(look);
  const everything = { subtree: true, childList: true, characterData: true, attributes: true };
  observer.observe(document, everything);
  document.addEventListener("visibilitychange", look);
  look();
})`;
