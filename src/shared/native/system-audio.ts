export type SystemAudioDuckingResult = {
  success: boolean;
  supported: boolean;
  /** A lock is held after the call. */
  active: boolean;
  changed?: boolean;
  error?: string;
};

export type PlaybackActivitySnapshot = {
  success: boolean;
  supported: boolean;
  active: boolean;
  muted: boolean;
  peak: number;
  averagePeak: number;
  threshold: number;
  samples: number;
  error: string | null;
  errorCode: string | null;
  errorHresult: number | null;
};

export type SystemAudioPlaybackActivity = { platform: string } & PlaybackActivitySnapshot;
