export interface Candidate {
  voiceId: string;
  voiceName?: string;
  description?: string;
  sampleUrl?: string;
}

export interface VoiceItem {
  name?: string;
  label?: string;
  description?: string;
  sampleText?: string;
  selectedVoiceId?: string;
  candidates?: Candidate[];
}

export interface PreviewData {
  lang?: string;
  bookName?: string;
  pauseDensity?: string;
  narrator?: VoiceItem;
  characters?: VoiceItem[];
}
