const STRETCH_FRAMES = 100;
/** With headphones two voices sound alike now and then, up to seven times in ten seconds. */
const ECHO_FRAMES = 10;

/**
 * Whether the microphone hears the computer, and it can't be taken out. `attenuatedFrames` is counted
 * from the meeting's start; the answer is yes once in a meeting.
 */
export function createEchoWatch(): (attenuatedFrames: number) => boolean {
  let heardFrames = 0;
  let before = 0;
  let hasTold = false;
  return (attenuatedFrames) => {
    if (hasTold) return false;
    hasTold = attenuatedFrames - before >= ECHO_FRAMES;
    heardFrames += 1;
    if (heardFrames % STRETCH_FRAMES === 0) before = attenuatedFrames;
    return hasTold;
  };
}
