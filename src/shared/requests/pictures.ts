// What the pages hear of the cleaning of pictures.

export interface PictureEvents {
  'image-prep-progress': { done: number; total: number };
}
