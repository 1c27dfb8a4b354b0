// What the model is told of places that somebody has blurred.

export const HIDDEN_RULE =
  'Where a picture is hatched, or a text reads "█████", somebody has hidden something private. Never guess what it was, never tell it from another place that still shows it, and do not speak of the hatching. When a step needs it, say what kind of thing it is ("Enter the customer’s name"). In whatever you take over word for word, "█████" stays as it is.';
